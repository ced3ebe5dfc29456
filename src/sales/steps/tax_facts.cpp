#include "sales/rules/final_check.h"
#include "sales/steps/invoice_among_others.h"
#include "sales/steps/issuing_facts.h"

namespace orvedo::sales {

Facts tax_facts(const InvoiceAmongOthers& all)
{
    return {taxed_beside_reverse_charge(all.invoice)};
}

}
