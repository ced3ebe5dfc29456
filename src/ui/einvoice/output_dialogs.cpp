#include "ui/einvoice/output_dialogs.h"

#include "einvoice/outgoing/additions.h"
#include "einvoice/outgoing/file_names.h"
#include "einvoice/outgoing/xrechnung_run.h"
#include "einvoice/outgoing/zugferd_run.h"
#include "einvoice/zugferd/profile_rules.h"
#include "foundation/files/file_copy.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "pdf/render/attachment_files.h"
#include "sales/document/lifecycle.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/einvoice_access.h"
#include "ui/contracts/open_document.h"
#include "ui/einvoice/check_report.h"
#include "ui/einvoice/output_texts.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"

#include <QClipboard>
#include <QDir>
#include <QFileDialog>
#include <QGuiApplication>

namespace orvedo::ui {

namespace {

namespace fs = std::filesystem;
using einvoice::OutputJob;
using einvoice::OutputResult;
using einvoice::ZugferdOutput;

// An e-invoice in the archive belongs to a stored version. XRechnung files may be written without one.
enum class Unsaved { ask, save };

class Output {
public:
    Output(AppContext& app, QWidget* window) : app_(app), window_(window) { }

    void write_xrechnung(const FormChoices& choices)
    {
        const auto wanted = choices.syntax;
        auto job = prepare(Unsaved::ask);
        if (!job || !confirm_files(job->snapshot))
            return;
        app_.notify(
            QString("XRechnung-XML-Export gestartet (%1)").arg(einvoice::to_text(wanted)), Notice::info);
        job->recipient = choices.recipient;
        job->specification = choices.specification;
        if (const auto findings = einvoice::check_invoice(einvoice::invoice_of(*job), choices.recipient);
            has_errors(findings)) {
            show_findings_dialog(window_, build_check_report(findings));
            return;
        }
        const auto syntax = einvoice::effective_syntax(job->snapshot, wanted);
        if (syntax != wanted)
            app_.notify(
                "Gutschrift wird als CII exportiert (UBL-Invoice mit BT-3=381 ist nicht KoSIT-konform).",
                Notice::warning);
        const QString name = einvoice::to_text(syntax);
        const auto target = choose_file(name + " XML speichern",
            einvoice::xrechnung_file_name(einvoice::document_number(job->snapshot), syntax),
            "XML-Dateien (*.xml)");
        if (target.empty())
            return;
        const auto result = run(*job, "KoSIT-Prüfung läuft",
            "Validiere mit KoSIT...\nDas XML wird erst bei grün gespeichert.\n\n"
            "Dauer typischerweise 15-20 Sekunden.",
            [&] { return einvoice::write_xrechnung(*job, syntax, target); });
        if (!result.ok) {
            if (result.status.empty())
                app_.notify(name + "-XML-Export fehlgeschlagen.", Notice::error);
            else
                app_.notify(name + "-XML nicht gespeichert (KoSIT-Status: " + to_qt(result.status) + ").",
                    Notice::warning);
            return tell_failure(result);
        }
        app_.notify(name + "-XML erfolgreich erzeugt und KoSIT-validiert.", Notice::ok);
        notify_info("Erfolg", to_qt(xrechnung_success(result, syntax)), window_);
        app_.documents_changed();
    }

    void write_zugferd(const std::string& profile, ZugferdOutput output)
    {
        auto job = prepare(Unsaved::save);
        if (!job || !confirm_files(job->snapshot))
            return;
        const bool is_pdf = output == ZugferdOutput::hybrid_pdf;
        auto result = run(*job, is_pdf ? "ZUGFeRD-Erzeugung läuft" : "ZUGFeRD-Vorbereitung",
            is_pdf ? "Erzeuge ZUGFeRD Hybrid PDF-A...\nDas PDF wird erst bei erfolgreicher Validierung "
                     "gespeichert.\n\nPDF → CII-XML → Validierung → Hybrid-PDF → PDF/A-Prüfung. Dauer ca. "
                     "20–40 Sek."
                   : "Erzeuge und validiere ZUGFeRD-CII aus dem aktuellen Snapshot...",
            [&] {
                auto missing = einvoice::check_zugferd_requirements(profile, output);
                return !missing.ok ? missing
                    : is_pdf       ? write_pdf(*job, profile)
                                   : einvoice::write_zugferd_xml(*job, profile);
            });
        if (!result.ok)
            return tell_failure(result);
        const auto number = einvoice::document_number(job->snapshot);
        save_copy(result, profile,
            choose_file(is_pdf ? "ZUGFeRD Hybrid PDF-A speichern" : "ZUGFeRD CII XML speichern",
                is_pdf ? einvoice::zugferd_pdf_name(number, result.profile)
                       : einvoice::zugferd_xml_name(number, result.profile),
                is_pdf ? "PDF-Dateien (*.pdf)" : "XML-Dateien (*.xml)"),
            output);
        app_.documents_changed();
    }

private:
    // On a worker; the user may stop it.
    OutputResult run(OutputJob& job, const QString& title, const char* explanation,
        const std::function<OutputResult()>& write)
    {
        OutputResult result;
        run_with_progress(window_, title, [&](const Progress& progress) {
            progress.report(std::string(explanation));
            job.cancelled = [progress] { return progress.is_cancelled(); };
            result = write();
        });
        return result;
    }

    // The open invoice as it is stored, or as it would be. Nothing when the user must do something first.
    std::optional<OutputJob> prepare(Unsaved unsaved)
    {
        auto* open = app_.neighbour<OpenDocument>();
        if (!open || !open->has_active_document())
            return refuse("Kein aktives Dokument",
                "Bitte zuerst im Dokumenteditor ein Dokument öffnen oder neu anlegen.");
        if (open->form().current_doc_type != sales::DocumentType::INVOICE)
            return refuse("Hinweis",
                unsaved == Unsaved::save ? "XML-/PDF-Erzeugung nur für Rechnungen."
                                         : "XML-Erzeugung nur für Rechnungen.");
        if (!open->is_saved()) {
            if (!open->can_edit())
                return refuse("Hinweis",
                    "Diese Rechnung ist abgeschlossen, im Editor stehen aber Änderungen. Bitte verwerfen Sie "
                    "diese zuerst.");
            const auto answer = unsaved == Unsaved::save ? Answer::yes : ask_to_save();
            if (answer == Answer::cancel || (answer == Answer::yes && !open->save()))
                return {};
            if (answer == Answer::no)
                return unsaved_job(*open);
        }
        logo_ = open->form().logo_path;
        return stored_job(*open);
    }

    std::nullopt_t refuse(const QString& title, const QString& message)
    {
        notify_warning(title, message, window_);
        return std::nullopt;
    }

    Answer ask_to_save()
    {
        return notify_question("Hinweis",
            "Dieser Stand ist noch nicht in der Datenbank gespeichert. Möchten Sie jetzt speichern, damit "
            "PDF/XML im Archiv & Export verfügbar ist?",
            window_);
    }

    std::optional<OutputJob> unsaved_job(const OpenDocument& open)
    {
        auto build = open.build_document();
        if (!build.ok())
            return refuse("Fehler", to_qt(build.error));
        return OutputJob{
            .snapshot = std::move(build.snapshot), .repository = app_.repositories().sales_repo()};
    }

    std::optional<OutputJob> stored_job(const OpenDocument& open)
    {
        OutputJob job{.repository = app_.repositories().sales_repo()};
        const auto id = text_or(open.form().current_doc_id, open.form().doc_number);
        auto stored = job.repository ? job.repository->get_document_snapshot(sales::DocumentType::INVOICE, id)
                                     : std::nullopt;
        if (!stored)
            return refuse("Fehler", "Der gespeicherte Snapshot konnte nicht geladen werden.");
        job.snapshot_id = text_at(*stored, "meta.snapshot_id");
        job.snapshot = std::move(*stored);
        if (const auto store = app_.repositories().repo(); store && !open.can_edit())
            job.snapshot = einvoice::with_additions(std::move(job.snapshot),
                einvoice::EInvoiceAdditions(*store).load(einvoice::document_number(job.snapshot)));
        return job;
    }

    // A stored document may name any file of this computer: none leaves the house unseen.
    bool confirm_files(const Json& snapshot)
    {
        QStringList foreign;
        for (const auto& file : pdf::attachment_files(get(snapshot, "attachments")))
            if (is_file(file.path) && !is_inside(file.path, get_document_attachments_root()))
                foreign << to_qt(file.path);
        return foreign.isEmpty()
            || notify_confirm("Anhänge",
                "Diese Dateien liegen außerhalb der Dokumentablage:\n\n" + foreign.join("\n")
                    + "\n\nSollen sie mit dem Dokument ausgegeben werden?",
                window_);
    }

    fs::path choose_file(const QString& title, const std::string& name, const QString& filter)
    {
        SettingsStore settings(get_config_path());
        const QDir folder(app_.resolve_default_export_dir(to_qt(settings.get_xrechnung_last_export_dir())));
        const auto chosen = path_from_qt(QFileDialog::getSaveFileName(
            window_, title, folder.filePath(to_qt(name)), filter + ";;Alle Dateien (*)"));
        if (!chosen.empty())
            settings.set_xrechnung_last_export_dir(from_path(chosen.parent_path()));
        return chosen;
    }

    OutputResult write_pdf(const OutputJob& job, const std::string& profile) const
    {
        const bool is_draft = text_at(job.snapshot, "meta.status") == sales::DocumentStatus::DRAFT;
        const pdf::PDFGeneratorBridge bridge({.window = {.editor_logo_path = logo_}});
        return einvoice::write_zugferd_pdf(job, profile, bridge, {.force_refresh = is_draft});
    }

    void save_copy(
        OutputResult& result, const std::string& profile, const fs::path& target, ZugferdOutput output)
    {
        if (target.empty())
            return;
        try {
            copy_file_atomic(result.file, target);
        } catch (const std::exception& error) {
            return notify_error(
                "Fehler", "Datei konnte nicht gespeichert werden:\n" + to_qt(error.what()), window_);
        }
        result.file = target;
        if (output == ZugferdOutput::xml)
            return notify_info("ZUGFeRD CII erzeugt", to_qt(zugferd_success(result, profile)), window_);
        notify_info("ZUGFeRD PDF-A erzeugt", to_qt(zugferd_success(result, profile)), window_);
        if (notify_confirm("PDF öffnen", "ZUGFeRD Hybrid PDF-A jetzt öffnen?", window_))
            app_.open_file(to_qt(target));
    }

    void tell_failure(const OutputResult& result)
    {
        if (result.error_code == "cancelled")
            return;
        const bool of_bundle
            = result.error_code == "bundle_missing" || result.error_code == "xrechnung_not_checked";
        const bool of_pack = result.error_code == "pack_not_active"
            || result.error_code == "pack_verify_failed" || result.error_code == "profile_not_found";
        const auto [title, text, says_all] = failure_message(result);
        if (of_bundle || of_pack) {
            auto* tab = app_.neighbour<EInvoiceAccess>();
            if (notify_confirm(to_qt(title), to_qt(text), window_,
                    {.ok_text = of_pack ? "Profilpakete öffnen" : "Bundles öffnen",
                        .cancel_text = "Schließen"})
                && tab)
                of_pack ? tab->open_pack_window() : tab->open_bundle_window();
            return;
        }
        if (says_all || (result.findings.empty() && result.report_xml.empty()))
            return notify_error(to_qt(title), to_qt(text), window_);
        offer_validator(result);
    }

    void offer_validator(const OutputResult& result)
    {
        std::vector<DialogAction> actions;
        if (!result.file.empty())
            actions = {
                {"validator", "Im Validator öffnen"}, {"copy", "Diagnose kopieren"}, {"close", "Schließen"}};
        auto action = show_findings_dialog(window_, build_failure_report(result), actions);
        while (action == "copy") {
            QGuiApplication::clipboard()->setText(to_qt(diagnosis_text(result)));
            toast("Diagnose-Metadaten wurden kopiert.", NoticeKind::info, window_);
            action = show_findings_dialog(window_, build_failure_report(result), actions);
        }
        if (action != "validator")
            return;
        if (result.profile.empty() || !result.status.empty())
            return app_.open_validator_for_file(result.file, true);
        app_.open_zugferd_validator_with_artifacts({result.file,
            {.profile = result.profile,
                .guideline_id = result.guideline_id,
                .xsd_ok = result.xsd_ok.value_or(false),
                .schematron_ok = result.schematron_ok.value_or(false),
                .findings = result.findings,
                .svrl_path = result.svrl,
                .summary_xml_path = result.report_xml,
                .error_code = result.error_code,
                .message = result.message}});
    }

    AppContext& app_;
    QWidget* window_;
    std::string logo_; // for documents that name none themselves
};

}

void write_xrechnung_file(AppContext& app, QWidget* window, const FormChoices& choices)
{
    Output(app, window).write_xrechnung(choices);
}

void write_zugferd_xml_file(AppContext& app, QWidget* window, const std::string& profile)
{
    Output(app, window).write_zugferd(profile, ZugferdOutput::xml);
}

void write_zugferd_pdf_file(AppContext& app, QWidget* window, const std::string& profile)
{
    Output(app, window).write_zugferd(profile, ZugferdOutput::hybrid_pdf);
}

}
