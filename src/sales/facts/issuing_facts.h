#pragma once

#include "foundation/json.h"

#include <string>
#include <vector>

// What costs money once an invoice has left the house, said while it can still be changed.
//
// A fact is a German sentence that is true of this invoice, and says what to do about it. It stands in the
// question that comes anyway before "Final": it never brings one of its own. Whoever works honestly meets
// none, and nobody the same one again each month, in a series or an order that is billed by the month. It
// stays quick with 10,000 invoices: their rows tell most, and only documents that fit are read.
namespace orvedo::sales {

class SalesRepository;
struct InvoiceAmongOthers;

using Facts = std::vector<std::string>;

// Reads all invoices, so it belongs on a worker.
Facts facts_before_issuing(const SalesRepository& repository, const Json& invoice);

// Its parts, each in a file of its own; a sentence is empty where all is well. A new one also gets its place
// in the list of `issuing_facts.cpp`.
Facts claim_facts(const InvoiceAmongOthers& all); // what is owed with the invoice that it names
Facts replacement_facts(const InvoiceAmongOthers& all); // what a correction does to that one
Facts payment_facts(const InvoiceAmongOthers& all); // what was paid on that one before
Facts company_facts(const InvoiceAmongOthers& all); // who has written that one
Facts order_facts(const InvoiceAmongOthers& all); // what is billed already of its order
Facts twin_facts(const InvoiceAmongOthers& all); // another one for the same work
Facts former_job_facts(const InvoiceAmongOthers& all); // what a copy has brought along
Facts former_period_facts(const InvoiceAmongOthers& all); // the month that its series has brought along
Facts deduction_facts(const InvoiceAmongOthers& all); // what it should not deduct
Facts down_payment_facts(const InvoiceAmongOthers& all); // of which it deducts too much or too little
Facts forgotten_payment_facts(const InvoiceAmongOthers& all); // what it should deduct
Facts deducted_tax_facts(const InvoiceAmongOthers& all); // the tax in what it deducts
Facts tax_facts(const InvoiceAmongOthers& all); // its own tax
Facts outdated_party_facts(const InvoiceAmongOthers& all); // what is stored otherwise of buyer and seller
Facts term_facts(const InvoiceAmongOthers& all); // its dates, accounts and terms

}
