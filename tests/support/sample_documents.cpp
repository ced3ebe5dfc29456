/*
 * Builds the JSON documents that tests work on: a fixed invoice, a dunning letter and an invoice
 * of chosen length. The invoice is parsed anew from one literal at each call, and the other two
 * functions start from it and overwrite parts, so a change to the literal reaches all three. The
 * sums are not checked here, so positions, tax groups and totals must be kept in step by hand.
 */
#include "support/sample_documents.h"

namespace orvedo::test {

Json sample_invoice()
{
    // The net amounts make 4306.00: 2850.00 at 7 % gives 199.50 tax, and 248.00 + 986.00 + 222.00
    // = 1456.00 at 19 % gives 276.64, together 476.14 and so 4782.14 gross. The result is
    // dereferenced without a check, so the literal must stay valid JSON.
    return *parse_json(R"({
  "meta": {"doc_type": "INVOICE"},
  "doc": {"type": "INVOICE", "document_number": "RE-2026-0148", "document_date": "2026-03-12", "currency": "EUR"},
  "seller": {"name": "Hollerbusch & Wiek OHG", "street": "Tintenstieg", "house_no": "14", "postcode": "20459",
    "city": "Hamburg", "country_code": "DE", "phone": "040 66969-100", "vat_id": "DE318407264"},
  "buyer": {"name": "Heimatverein Süderklint e. V.", "contact_name": "Frau Mareike Öhlenschläger",
    "street": "Alte Ölmühle", "house_no": "8", "postcode": "21039", "city": "Süderklint", "country_code": "DE",
    "customer_id": "10482"},
  "invoice": {"number": "RE-2026-0148", "issue_date": "2026-03-12", "service_date": "2026-03-10",
    "due_date": "2026-03-26"},
  "payment": {"means_code": "58", "bank": {"iban": "DE02 1203 0000 0000 2020 51", "bic": "ELMADEHHXXX",
    "name": "Sparbank Elbmarsch", "account_holder": "Hollerbusch & Wiek OHG"}},
  "lines": [
    {"line_no": 1, "name": "Festschrift", "description": "96 Seiten", "quantity": 250, "unit": "Stk.",
      "unit_price": 11.4, "tax_rate": 7.0, "line_total": 2850.0, "net_amount": 2850.0},
    {"line_no": 2, "name": "Einladungskarten A6", "quantity": 400, "unit": "Stk.", "unit_price": 0.62,
      "tax_rate": 19.0, "line_total": 248.0, "net_amount": 248.0},
    {"line_no": 3, "name": "Gestaltung", "quantity": 14.5, "unit_code": "HUR", "unit_price": 68.0,
      "tax_rate": 19.0, "line_total": 986.0, "net_amount": 986.0},
    {"line_no": 4, "name": "Plakat A2", "quantity": 120, "unit": "Stk.", "unit_price": 1.85, "tax_rate": 19.0,
      "line_total": 222.0, "net_amount": 222.0}
  ],
  "amounts": {"subtotal_net": 4306.0, "tax_exclusive": 4306.0, "tax_total": 476.14, "total_gross": 4782.14,
    "payable": 4782.14, "currency": "EUR", "tax_breakdown": [
      {"category": "S", "rate": 7.0, "taxable_amount": 2850.0, "tax_amount": 199.5},
      {"category": "S", "rate": 19.0, "taxable_amount": 1456.0, "tax_amount": 276.64}]},
  "texts": {"intro_text": "Sehr geehrte Frau Öhlenschläger,\nvielen Dank für Ihren Auftrag.",
    "footer_text": "Wir freuen uns auf das Fest."},
  "settings": {"pdf_lang": "de", "pdf_theme": "Corporate"}
})");
}

Json sample_dunning_context()
{
    auto context = sample_invoice();
    context["doc"]["type"] = "DUNNING";
    // 4782.14 open + 33.64 interest + 5.00 fee. total_gross keeps the 4782.14 of the invoice.
    context["amounts"]["amount_due"] = context["amounts"]["payable"] = 4820.78;
    context["payment"]["payment_reference"] = "M2-RE-2026-0148";
    // From 26.03. to 20.04. are 25 days, and 4782.14 * 10.27 % * 25 / 365 rounds to the 33.64 of
    // interest.
    context["dunning"] = {{"stage", 2}, {"stage_label", "1. Mahnung"}, {"invoice_number", "RE-2026-0148"},
        {"dunning_number", "M2-RE-2026-0148"}, {"invoice_date", "2026-03-12"}, {"dunning_date", "20.04.2026"},
        {"due_date", "26.03.2026"}, {"open_amount", 4782.14}, {"interest_amount", 33.64},
        {"interest_rate_pa", 10.27}, {"interest_days", 25}, {"fee_amount", 5.0}, {"total_due", 4820.78},
        {"new_deadline", "30.04.2026"}};
    return context;
}

Json long_invoice(int positions)
{
    auto invoice = sample_invoice();
    // Drops the four sample positions. With positions = 0 the list stays empty and the totals
    // below are zero.
    auto& lines = invoice["lines"] = Json::array();
    for (int i = 1; i <= positions; ++i)
        lines.push_back({{"line_no", i}, {"name", "Leitungsschutzschalter B 16 A"},
            {"description", "einpolig"}, {"quantity", 2.0}, {"unit", "Stk."}, {"unit_price", 5.0},
            {"tax_rate", 19.0}, {"line_total", 10.0}, {"net_amount", 10.0}});
    const double net = 10.0 * positions;
    // Replaces the whole object, so the currency of the sample's amounts is gone and only the one
    // in doc remains. 100 positions make 1000 net, 190 tax and 1190 gross, up to the rounding of
    // doubles.
    invoice["amounts"] = {{"subtotal_net", net}, {"tax_exclusive", net}, {"tax_total", net * 0.19},
        {"total_gross", net * 1.19}, {"payable", net * 1.19},
        {"tax_breakdown",
            {{{"category", "S"}, {"rate", 19.0}, {"taxable_amount", net}, {"tax_amount", net * 0.19}}}}};
    return invoice;
}

}
