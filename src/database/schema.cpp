/*
 * Holds the database structure as two SQL scripts. `SCHEMA_SQL` creates the tables, indexes and
 * triggers; `SCHEMA_ADDITIONS_SQL` extends them and therefore has to run after it. Neither uses IF
 * NOT EXISTS, so each can be applied once to a file, and a repeated run stops at its first
 * statement. Sales documents are tied together by pairs of type and id, as in `document_links`,
 * without a foreign key, so the code that renames or removes a document has to take care of what
 * refers to it.
 */
#include "database/schema.h"

namespace orvedo::database {

// The CHECK on `schema_version` allows a single row, with id 1. UNIQUE treats NULLs as different:
// many customers may lack a `customer_number`, and bank transactions without a profile are not
// held apart by their fingerprint. In the dunning tables INTEGER turns the text '12' into the
// number 12 but leaves 'RE-12' as text, so comparisons with text ids need a CAST. `snapshots` has
// one row for each type and id, so a new state of a document replaces the old one. The triggers
// abort changes to `audit_events`; corrections there are new rows. REFERENCES clauses take effect
// only while the connection has `foreign_keys` switched on.
const char* const SCHEMA_SQL = R"sql(
-- The file itself

CREATE TABLE schema_version (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    version TEXT NOT NULL,
    updated_at TEXT
);

CREATE TABLE app_meta (key TEXT PRIMARY KEY, value TEXT);

CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT);

CREATE TABLE change_journal (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    domain TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    operation TEXT NOT NULL,
    changed_at_utc TEXT NOT NULL,
    changed_by TEXT
);
CREATE INDEX idx_change_journal_seq ON change_journal (seq);
CREATE INDEX idx_change_journal_domain_seq ON change_journal (domain, seq);

-- Master data: the user's own companies, the customers, the creditors

CREATE TABLE suppliers (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    supplier_id TEXT,
    name TEXT,
    address TEXT,
    vat_id TEXT,
    tax_number TEXT,
    tax_no TEXT,
    register TEXT,
    contact_email TEXT,
    contact_phone TEXT,
    bank TEXT,
    iban TEXT,
    bic TEXT,
    logo_path TEXT,
    street TEXT,
    house_no TEXT,
    zip TEXT,
    postcode TEXT,
    city TEXT,
    country TEXT DEFAULT 'DE',
    country_code TEXT DEFAULT 'DE',
    legal_registration_id TEXT,
    endpoint_id TEXT,
    endpoint_scheme TEXT,
    global_id TEXT,
    global_id_scheme TEXT,
    hr_no TEXT,
    legal_form TEXT,
    email TEXT,
    phone TEXT,
    website TEXT,
    fax TEXT,
    contact_person TEXT,
    department TEXT,
    address_addition TEXT,
    bank_account_holder TEXT,
    bank_name TEXT,
    small_business INTEGER NOT NULL DEFAULT 0,
    datev_creditor_number TEXT,
    is_deleted INTEGER NOT NULL DEFAULT 0,
    created_at TEXT DEFAULT (datetime('now')),
    updated_at TEXT DEFAULT (datetime('now')),
    former_names TEXT -- one a line
);

CREATE TABLE customers (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    customer_number TEXT UNIQUE,
    customer_id TEXT,
    name TEXT,
    street TEXT,
    house_no TEXT,
    zip TEXT,
    postcode TEXT,
    city TEXT,
    country TEXT DEFAULT 'DE',
    country_code TEXT DEFAULT 'DE',
    email TEXT,
    phone TEXT,
    fax TEXT,
    website TEXT,
    vat_id TEXT,
    tax_no TEXT,
    address TEXT,
    contact_name TEXT,
    contact_email TEXT,
    contact_phone TEXT,
    address_addition TEXT,
    department TEXT,
    datev_debtor_number TEXT,
    global_id TEXT,
    global_id_scheme TEXT,
    endpoint_id TEXT,
    endpoint_scheme TEXT,
    bank_account_holder TEXT,
    bank_iban TEXT,
    bank_bic TEXT,
    is_deleted INTEGER NOT NULL DEFAULT 0,
    created_at TEXT DEFAULT (datetime('now')),
    updated_at TEXT DEFAULT (datetime('now')),
    former_numbers TEXT, -- one a line, as the next two
    former_names TEXT,
    former_addresses TEXT
);
CREATE INDEX idx_customers_customer_number ON customers (customer_number);
CREATE INDEX idx_customers_name ON customers (name);
CREATE INDEX idx_customers_postcode ON customers (postcode);
CREATE INDEX idx_customers_city ON customers (city);
CREATE INDEX idx_customers_vat_id ON customers (vat_id);
CREATE INDEX idx_customers_is_deleted ON customers (is_deleted);
CREATE INDEX idx_customers_former_numbers ON customers (former_numbers) WHERE former_numbers IS NOT NULL;

CREATE TABLE vendors (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    vendor_number TEXT UNIQUE,
    name TEXT NOT NULL,
    street TEXT,
    house_no TEXT,
    postcode TEXT,
    city TEXT,
    country TEXT DEFAULT 'DE',
    country_code TEXT DEFAULT 'DE',
    contact_name TEXT,
    contact_email TEXT,
    contact_phone TEXT,
    vat_id TEXT,
    tax_no TEXT,
    global_id TEXT,
    global_id_scheme TEXT,
    endpoint_id TEXT,
    endpoint_scheme TEXT,
    iban TEXT,
    bic TEXT,
    bank_name TEXT,
    payment_terms_supplier TEXT,
    discount_terms_supplier TEXT,
    datev_creditor_account_no TEXT,
    datev_creditor_number TEXT,
    is_deleted INTEGER NOT NULL DEFAULT 0,
    created_at TEXT DEFAULT (datetime('now')),
    updated_at TEXT DEFAULT (datetime('now'))
);
CREATE INDEX idx_vendors_vendor_number ON vendors (vendor_number);
CREATE INDEX idx_vendors_name ON vendors (name);
CREATE INDEX idx_vendors_postcode ON vendors (postcode);
CREATE INDEX idx_vendors_city ON vendors (city);
CREATE INDEX idx_vendors_email ON vendors (contact_email);
CREATE INDEX idx_vendors_vat_id ON vendors (vat_id);
CREATE INDEX idx_vendors_updated_at ON vendors (updated_at);
CREATE INDEX idx_vendors_is_deleted ON vendors (is_deleted);

-- Dunning. Document ids are texts: the declared type keeps one that is no number as it is.

CREATE TABLE dunning_cases (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    invoice_id INTEGER UNIQUE NOT NULL,
    stage INTEGER NOT NULL DEFAULT 0,
    blocked INTEGER NOT NULL DEFAULT 0,
    last_generated_at TEXT,
    next_due_at TEXT,
    created_at TEXT DEFAULT (datetime('now')),
    updated_at TEXT DEFAULT (datetime('now'))
);

CREATE TABLE dunning_events (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    invoice_id INTEGER NOT NULL,
    stage INTEGER NOT NULL,
    action TEXT NOT NULL,
    artifact_ref_pdf TEXT,
    note TEXT,
    created_at TEXT DEFAULT (datetime('now'))
);
CREATE INDEX idx_dunning_events_invoice ON dunning_events (invoice_id);

-- Who did what, what was exported, who may log in

CREATE TABLE audit_events (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    ts_utc TEXT NOT NULL,
    action TEXT NOT NULL,
    entity TEXT NOT NULL DEFAULT 'system',
    entity_id TEXT NOT NULL,
    host TEXT NOT NULL,
    os_user TEXT NOT NULL,
    user_id INTEGER NULL,
    reason TEXT NULL,
    details_json TEXT NULL
);
CREATE INDEX idx_audit_events_ts_utc ON audit_events (ts_utc);
CREATE INDEX idx_audit_events_action_ts_utc ON audit_events (action, ts_utc);
CREATE TRIGGER trg_audit_events_no_update BEFORE UPDATE ON audit_events
BEGIN
    SELECT RAISE(ABORT, 'audit_events is append-only');
END;
CREATE TRIGGER trg_audit_events_no_delete BEFORE DELETE ON audit_events
BEGIN
    SELECT RAISE(ABORT, 'audit_events is append-only');
END;

CREATE TABLE datev_export_runs (
    run_id INTEGER PRIMARY KEY AUTOINCREMENT,
    export_id TEXT NOT NULL UNIQUE,
    batch_id TEXT NOT NULL UNIQUE,
    created_at TEXT NOT NULL,
    finished_at TEXT NULL,
    mode TEXT NOT NULL,
    status TEXT NOT NULL,
    user_name TEXT NULL,
    period_from TEXT NULL,
    period_to TEXT NULL,
    records_count INTEGER NOT NULL DEFAULT 0,
    booking_row_count INTEGER NOT NULL DEFAULT 0,
    csv_path TEXT NULL,
    stammdaten_csv_path TEXT NULL,
    zip_path TEXT NULL,
    report_path TEXT NULL,
    export_log_json_path TEXT NULL,
    export_log_txt_path TEXT NULL,
    settings_hash TEXT NULL,
    filters_json TEXT NULL,
    warnings_count INTEGER NOT NULL DEFAULT 0,
    blockers_count INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX idx_datev_export_runs_created_at ON datev_export_runs (created_at DESC);
CREATE INDEX idx_datev_export_runs_mode ON datev_export_runs (mode);
CREATE INDEX idx_datev_export_runs_status ON datev_export_runs (status);

CREATE TABLE datev_export_items (
    item_id INTEGER PRIMARY KEY AUTOINCREMENT,
    export_id TEXT NOT NULL REFERENCES datev_export_runs (export_id),
    batch_id TEXT NOT NULL,
    doc_id TEXT NOT NULL,
    invoice_number TEXT NULL,
    snapshot_id TEXT NULL,
    exported_at TEXT NOT NULL,
    UNIQUE (batch_id, doc_id)
);
CREATE INDEX idx_datev_export_items_doc_id ON datev_export_items (doc_id);
CREATE INDEX idx_datev_export_items_exported_at ON datev_export_items (exported_at DESC);
CREATE INDEX idx_datev_export_items_export_id ON datev_export_items (export_id);

CREATE TABLE export_runs (
    run_id INTEGER PRIMARY KEY AUTOINCREMENT,
    export_id TEXT NOT NULL UNIQUE,
    export_type TEXT NOT NULL,
    created_at TEXT NOT NULL,
    finished_at TEXT NULL,
    status TEXT NOT NULL,
    user_name TEXT NULL,
    period_from TEXT NULL,
    period_to TEXT NULL,
    records_count INTEGER NOT NULL DEFAULT 0,
    target_path TEXT NULL,
    protocol_json_path TEXT NULL,
    protocol_txt_path TEXT NULL,
    checksum_sha256 TEXT NULL,
    filters_json TEXT NULL,
    error_details TEXT NULL
);
CREATE INDEX idx_export_runs_created_at ON export_runs (created_at DESC);
CREATE INDEX idx_export_runs_type ON export_runs (export_type);
CREATE INDEX idx_export_runs_status ON export_runs (status);

CREATE TABLE users (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    username TEXT NOT NULL UNIQUE,
    display_name TEXT NULL,
    role TEXT NOT NULL CHECK (role IN ('admin', 'editor', 'viewer')),
    password_hash TEXT NOT NULL,
    is_active INTEGER NOT NULL DEFAULT 1,
    must_change_password INTEGER NOT NULL DEFAULT 0,
    created_utc TEXT NOT NULL,
    updated_utc TEXT NOT NULL
);
CREATE INDEX idx_users_username ON users (username);

CREATE TABLE user_sessions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    user_id INTEGER NOT NULL REFERENCES users (id),
    session_id TEXT NOT NULL UNIQUE,
    token_hash TEXT NOT NULL,
    created_utc TEXT NOT NULL,
    last_seen_utc TEXT NOT NULL,
    expires_utc TEXT NOT NULL,
    host TEXT NOT NULL,
    os_user TEXT NULL,
    app_instance_id TEXT NULL,
    is_active INTEGER NOT NULL DEFAULT 1
);
CREATE INDEX idx_user_sessions_user_active ON user_sessions (user_id, is_active);
CREATE INDEX idx_user_sessions_expires_utc ON user_sessions (expires_utc);

-- Sales documents and what hangs on them

CREATE TABLE snapshots (
    snapshot_id TEXT PRIMARY KEY,
    doc_type TEXT NOT NULL,
    doc_id TEXT NOT NULL,
    document_number TEXT,
    status TEXT,
    customer_name TEXT,
    date_issue TEXT,
    due_date TEXT,
    currency TEXT,
    subtotal REAL,
    tax_total REAL,
    gross_total REAL,
    payload_json TEXT NOT NULL,
    created_at TEXT,
    updated_at TEXT,
    UNIQUE (doc_type, doc_id)
);
CREATE UNIQUE INDEX uq_snapshots_snapshot_id ON snapshots (snapshot_id);
CREATE UNIQUE INDEX uq_snapshots_doc_ref ON snapshots (doc_type, doc_id);
CREATE INDEX idx_snapshots_doc_type ON snapshots (doc_type);
CREATE INDEX idx_snapshots_doc_id ON snapshots (doc_id);

CREATE TABLE artifacts (
    id TEXT PRIMARY KEY,
    snapshot_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    doc_type TEXT,
    rel_path TEXT NOT NULL,
    created_at TEXT NOT NULL,
    sha256 TEXT,
    size_bytes INTEGER,
    UNIQUE (snapshot_id, kind)
);
CREATE INDEX idx_artifacts_snapshot_id ON artifacts (snapshot_id);

CREATE TABLE invoices (
    invoice_id TEXT PRIMARY KEY,
    invoice_number TEXT,
    document_number TEXT,
    customer_name TEXT,
    date_issue TEXT,
    due_date TEXT,
    currency TEXT,
    subtotal REAL,
    tax_total REAL,
    gross_total REAL,
    status TEXT,
    created_at TEXT,
    updated_at TEXT
);

CREATE TABLE invoice_lines (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    invoice_id TEXT NOT NULL REFERENCES invoices (invoice_id),
    pos INTEGER,
    name TEXT,
    description TEXT,
    quantity REAL,
    unit TEXT,
    unit_price REAL,
    tax_rate REAL,
    line_total REAL
);

CREATE TABLE offers (
    offer_id TEXT PRIMARY KEY,
    rev INTEGER DEFAULT 0,
    thread_id TEXT,
    status TEXT,
    customer_name TEXT,
    customer_email TEXT,
    customer_address TEXT,
    date_issue TEXT,
    valid_until TEXT,
    currency TEXT,
    subtotal REAL,
    tax_total REAL,
    gross_total REAL,
    profile TEXT,
    snapshot_json TEXT NOT NULL,
    deleted INTEGER DEFAULT 0,
    created_at TEXT,
    updated_at TEXT
);

CREATE TABLE order_confirmations (
    oc_id TEXT PRIMARY KEY,
    thread_id TEXT,
    source_offer_id TEXT,
    source_offer_rev INTEGER DEFAULT 0,
    status TEXT,
    customer_name TEXT,
    customer_email TEXT,
    customer_address TEXT,
    date_issue TEXT,
    currency TEXT,
    subtotal REAL,
    tax_total REAL,
    gross_total REAL,
    profile TEXT,
    snapshot_json TEXT NOT NULL,
    deleted INTEGER DEFAULT 0,
    created_at TEXT,
    updated_at TEXT
);

CREATE TABLE document_links (
    link_id TEXT PRIMARY KEY,
    source_doc_type TEXT NOT NULL,
    source_doc_id TEXT NOT NULL,
    source_doc_number TEXT,
    target_doc_type TEXT NOT NULL,
    target_doc_id TEXT NOT NULL,
    target_doc_number TEXT,
    link_type TEXT NOT NULL,
    origin TEXT NOT NULL DEFAULT 'workflow_auto',
    is_active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT,
    updated_at TEXT
);
CREATE INDEX idx_doc_links_source ON document_links (source_doc_type, source_doc_id, is_active);
CREATE INDEX idx_doc_links_target ON document_links (target_doc_type, target_doc_id, is_active);
CREATE UNIQUE INDEX uq_doc_links_pair
    ON document_links (source_doc_type, source_doc_id, target_doc_type, target_doc_id, link_type);

CREATE TABLE document_attachments (
    attachment_id TEXT PRIMARY KEY,
    owner_doc_type TEXT NOT NULL,
    owner_doc_id TEXT NOT NULL,
    original_filename TEXT NOT NULL,
    display_filename TEXT,
    rel_path TEXT NOT NULL,
    mime_type TEXT,
    file_ext TEXT,
    size_bytes INTEGER,
    sha256 TEXT,
    is_active INTEGER NOT NULL DEFAULT 1,
    created_at TEXT,
    updated_at TEXT
);
CREATE INDEX idx_doc_attachments_owner ON document_attachments (owner_doc_type, owner_doc_id, is_active);
CREATE INDEX idx_doc_attachments_created_at ON document_attachments (created_at);

CREATE TABLE document_allowances (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    doc_type TEXT NOT NULL,
    doc_id TEXT NOT NULL,
    code TEXT,
    reason TEXT,
    amount REAL,
    currency TEXT
);
CREATE INDEX idx_document_allowances_doc_ref ON document_allowances (doc_type, doc_id);

CREATE TABLE document_charges (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    doc_type TEXT NOT NULL,
    doc_id TEXT NOT NULL,
    code TEXT,
    reason TEXT,
    amount REAL,
    currency TEXT
);
CREATE INDEX idx_document_charges_doc_ref ON document_charges (doc_type, doc_id);

-- Banking

CREATE TABLE bank_profiles (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    profile_name TEXT NOT NULL UNIQUE,
    is_default INTEGER DEFAULT 0,
    iban TEXT,
    bic TEXT,
    bank_name TEXT,
    account_holder TEXT,
    created_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
    updated_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP
);

CREATE TABLE bank_import_runs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    import_time TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
    file_name TEXT,
    file_hash_sha256 TEXT UNIQUE,
    status TEXT DEFAULT 'SUCCESS',
    counts_total INTEGER DEFAULT 0,
    counts_imported INTEGER DEFAULT 0,
    counts_duplicates INTEGER DEFAULT 0,
    counts_errors INTEGER DEFAULT 0,
    log_messages TEXT
);

CREATE TABLE bank_transactions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bank_profile_id INTEGER REFERENCES bank_profiles (id),
    bank_import_run_id INTEGER REFERENCES bank_import_runs (id),
    tx_uid TEXT,
    tx_fingerprint TEXT NOT NULL,
    booking_date DATE NOT NULL,
    value_date DATE,
    amount REAL NOT NULL,
    currency TEXT DEFAULT 'EUR',
    direction TEXT,
    counterparty_name TEXT,
    counterparty_iban TEXT,
    counterparty_bic TEXT,
    purpose TEXT,
    refs_json TEXT,
    status TEXT DEFAULT 'OPEN',
    created_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
    updated_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (bank_profile_id, tx_fingerprint)
);
CREATE INDEX idx_bank_transactions_profile_date ON bank_transactions (bank_profile_id, booking_date);

CREATE TABLE bank_tx_links (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bank_transaction_id INTEGER NOT NULL REFERENCES bank_transactions (id),
    target_type TEXT NOT NULL,
    target_id TEXT NOT NULL,
    mapped_amount REAL NOT NULL,
    created_at TIMESTAMP DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (bank_transaction_id, target_type, target_id)
);
CREATE INDEX idx_bank_tx_links_target ON bank_tx_links (target_id, target_type);

-- Incoming documents

CREATE TABLE incoming_documents (
    id TEXT PRIMARY KEY,
    source_type TEXT NOT NULL,
    doc_kind TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'CAPTURED',
    vendor_number TEXT,
    vendor_name_raw TEXT,
    invoice_number TEXT,
    invoice_date TEXT,
    due_date TEXT,
    currency TEXT NOT NULL DEFAULT 'EUR',
    amount_gross REAL,
    amount_payable REAL,
    amount_net REAL,
    amount_tax REAL,
    source_sha256 TEXT,
    doc_fingerprint TEXT,
    source_filename TEXT,
    note TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
);
CREATE INDEX idx_incoming_vendor_number ON incoming_documents (vendor_number);
CREATE INDEX idx_incoming_invoice_number ON incoming_documents (invoice_number);
CREATE INDEX idx_incoming_status ON incoming_documents (status);
CREATE INDEX idx_incoming_dates ON incoming_documents (invoice_date, due_date);

CREATE TABLE incoming_document_events (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    incoming_id TEXT NOT NULL REFERENCES incoming_documents (id),
    event_type TEXT NOT NULL,
    ts TEXT NOT NULL,
    meta_json TEXT
);
CREATE INDEX idx_incoming_events_incoming_ts ON incoming_document_events (incoming_id, ts);

-- Recurring documents

CREATE TABLE series_templates (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    source_doc_type TEXT NOT NULL,
    source_doc_id TEXT NOT NULL,
    source_snapshot_id TEXT,
    source_doc_number TEXT,
    template_label TEXT,
    interval_unit TEXT NOT NULL DEFAULT 'month',
    interval_value INTEGER NOT NULL DEFAULT 1,
    start_date TEXT NOT NULL,
    next_due_date TEXT NOT NULL,
    end_date TEXT,
    lead_days INTEGER NOT NULL DEFAULT 0,
    max_runs INTEGER,
    runs_done INTEGER NOT NULL DEFAULT 0,
    active INTEGER NOT NULL DEFAULT 1,
    auto_open INTEGER NOT NULL DEFAULT 0,
    output_default TEXT NOT NULL DEFAULT 'pdf',
    target_doc_type TEXT NOT NULL DEFAULT 'INVOICE',
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    updated_at TEXT NOT NULL DEFAULT (datetime('now')),
    UNIQUE (source_doc_type, source_doc_id)
);
CREATE INDEX idx_series_templates_due ON series_templates (active, next_due_date);
CREATE INDEX idx_series_templates_source ON series_templates (source_doc_type, source_doc_id);

CREATE TABLE series_runs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    series_id INTEGER NOT NULL REFERENCES series_templates (id),
    run_date TEXT NOT NULL,
    status TEXT NOT NULL,
    created_doc_type TEXT,
    created_doc_id TEXT,
    snapshot_id TEXT,
    message TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
);
CREATE INDEX idx_series_runs_series_date ON series_runs (series_id, run_date DESC);
)sql";

// Columns come before the indexes that name them. They have no default, so existing rows hold
// NULL, which is how rows without `amount_due` are recognized. A list that reads one more column
// needs it in its index too, or SQLite goes back to the row. Queries must repeat an indexed
// expression, such as `coalesce(updated_at, created_at)` or the CASE around `snapshot_json`, for
// the index to serve. That CASE is needed because `json_extract` raises an error on malformed
// JSON, which would make the insert fail; with it, such a row is indexed as NULL.
const char* const SCHEMA_ADDITIONS_SQL = R"sql(
ALTER TABLE schema_version ADD COLUMN applied_date TEXT;
ALTER TABLE schema_version ADD COLUMN description TEXT;
ALTER TABLE series_runs ADD COLUMN period_key TEXT;
ALTER TABLE datev_export_items ADD COLUMN taken_back TEXT;
CREATE INDEX idx_series_runs_series_period ON series_runs (series_id, period_key);

-- Lists are read from indexes that hold all their columns: behind a document of many pages, the row itself
-- is slow to reach.
-- A row without `amount_due`, or an invoice without `deducted`, was written by an older version; lists read
-- its document.
ALTER TABLE snapshots ADD COLUMN customer_number TEXT;
ALTER TABLE snapshots ADD COLUMN amount_due REAL;
ALTER TABLE snapshots ADD COLUMN type_code TEXT;
ALTER TABLE snapshots ADD COLUMN variant TEXT;
ALTER TABLE snapshots ADD COLUMN preceding_number TEXT;
ALTER TABLE snapshots ADD COLUMN preceding_effect TEXT;
ALTER TABLE snapshots ADD COLUMN deducted TEXT;
ALTER TABLE snapshots ADD COLUMN cash_discounts TEXT;
ALTER TABLE offers ADD COLUMN snapshot_id TEXT;
ALTER TABLE offers ADD COLUMN customer_number TEXT;
ALTER TABLE offers ADD COLUMN amount_due REAL;
ALTER TABLE order_confirmations ADD COLUMN snapshot_id TEXT;
ALTER TABLE order_confirmations ADD COLUMN customer_number TEXT;
ALTER TABLE order_confirmations ADD COLUMN amount_due REAL;
CREATE INDEX idx_snapshots_listed ON snapshots (doc_type, coalesce(updated_at, created_at), doc_id,
    snapshot_id, status, customer_name, customer_number, date_issue, due_date, currency, type_code, variant,
    preceding_number, preceding_effect, deducted, cash_discounts, subtotal, tax_total, gross_total, amount_due,
    created_at, updated_at);
CREATE INDEX idx_offers_rows ON offers (deleted, date_issue, created_at, offer_id, snapshot_id, status,
    customer_name, customer_number, valid_until, currency, subtotal, tax_total, gross_total, amount_due,
    updated_at);
CREATE INDEX idx_order_confirmations_rows ON order_confirmations (deleted, date_issue, created_at, oc_id,
    snapshot_id, status, customer_name, customer_number, currency, subtotal, tax_total, gross_total,
    amount_due, updated_at);
CREATE INDEX idx_offers_version ON offers
    (CASE WHEN json_valid(snapshot_json) THEN json_extract(snapshot_json, '$.meta.snapshot_id') END);
CREATE INDEX idx_order_confirmations_version ON order_confirmations
    (CASE WHEN json_valid(snapshot_json) THEN json_extract(snapshot_json, '$.meta.snapshot_id') END);

-- What the e-invoice of a final invoice needs beside the document, by its paths there.
CREATE TABLE einvoice_additions (
    document_number TEXT PRIMARY KEY,
    values_json TEXT NOT NULL,
    updated_at TEXT NOT NULL
);
)sql";

}
