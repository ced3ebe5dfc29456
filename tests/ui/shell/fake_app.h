/*
 * Supplies the surroundings that a tab asks for, without a main window. Repositories work on a
 * real SQLite file, while most actions do nothing or return a fixed answer. Tests steer it through
 * its public members and read from them what a tab has caused.
 */
#pragma once

#include "database/store.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/dispatcher.h"
#include "ui/contracts/document_editor_access.h"

#include <algorithm>
#include <map>
#include <memory>

namespace orvedo::ui::test {

// What a tab needs around it: an empty database and the neighbours that a test puts there.
class FakeApp final : public AppContext {
public:
    explicit FakeApp(const std::filesystem::path& database)
        : store(std::make_shared<database::SQLiteStore>(database))
    {
        // Repositories start out unbound, so a tab built on this object finds its database at
        // once. The same store stays reachable through the member, for checking what was written.
        repositories_.rebind(store, nullptr);
    }

    using AppContext::ensure_shared_db_write_allowed;
    // Both forms of the question and may_write() follow one flag, so they cannot contradict each
    // other. No message is shown on a refusal.
    bool ensure_shared_db_write_allowed(const std::string&) override { return writable; }
    bool ensure_shared_db_write_allowed(const QString&, QWidget*) override { return writable; }
    bool may_write() const override { return writable; }
    std::shared_ptr<const database::MultiUserState> multi_user_state() const override
    {
        // Hands out a copy. A test that changes team afterwards is seen by the next call, not by a
        // state fetched earlier.
        return std::make_shared<const database::MultiUserState>(team);
    }
    database::Repositories& repositories() override { return repositories_; }
    UiDispatcher& dispatcher() override { return dispatcher_; }
    void notify(const QString& message, Notice) override { notices << message; }
    bool confirm_discard_if_needed(const QString&) override { return true; }
    bool show_tab(const QWidget& tab) override
    {
        // Looks for the widget by address, since the map is keyed by label. A tab that was not
        // registered gives false and also empties shown_tab.
        const auto found
            = std::ranges::find(tabs, &tab, [](const auto& entry) -> const QWidget* { return entry.second; });
        shown_tab = found == tabs.end() ? QString() : found->first;
        return found != tabs.end();
    }
    Navigation& navigation() override { return navigation_; }
    void open_erechnung_tab(const QString&) override { }
    void open_validator_for_file(const std::filesystem::path&, bool) override { }
    void open_zugferd_validator_with_artifacts(const einvoice::ZugferdFindings&) override { }
    QString current_tab() const override { return shown_tab; }
    std::vector<QWidget*> tab_widgets() const override
    {
        std::vector<QWidget*> found;
        for (const auto& [label, tab] : tabs)
            found.push_back(tab);
        return found;
    }
    void refresh_document_status() override { }
    void documents_changed() override { }
    void new_invoice(const QString&, bool) override { }
    bool open_document(const QString&, const QString&) override { return false; }
    bool ensure_startup_warmup() override { return true; }
    QString pdf_language() const override { return "de"; }
    void set_pdf_language(const QString&) override { }
    QString resolve_default_export_dir(const QString& fallback) override { return fallback; }
    void open_file(const QString&) override { }
    DocumentEditorAccess* document_editor() override { return neighbour<DocumentEditorAccess>(); }

    std::shared_ptr<database::SQLiteStore> store;
    // Filled by the test, which keeps the widgets; nothing is deleted here.
    std::map<QString, QWidget*> tabs;
    database::MultiUserState team;
    bool writable = true;
    QStringList notices;
    QString shown_tab;

private:
    database::Repositories repositories_;
    QtDispatcher dispatcher_;
    Navigation navigation_{[](const std::string&, const NavigationPayload&) { return true; }};
};

}
