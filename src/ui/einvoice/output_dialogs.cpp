/*
 * Leads the user through writing an e-invoice file, from checking the requirements to telling the
 * result. The two functions at the end each set up an Output object, whose steps share the format,
 * the texts and the reason for a refusal. Writing first obtains a snapshot of the open invoice,
 * then has outside attachments confirmed, settles the syntax, asks for a target and runs the job
 * behind a progress window. A step that stops the way gives an OutputEnd, while a failure of the
 * run itself is shown to the user and still counts as ran.
 */
#include "ui/einvoice/output_dialogs.h"

#include "einvoice/outgoing/additions.h"
#include "einvoice/zugferd/profile_rules.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/settings/mode_paths.h"
#include "foundation/settings/settings_store.h"
#include "foundation/text.h"
#include "pdf/render/attachment_files.h"
#include "sales/document/document_facts.h"
#include "sales/document/lifecycle.h"
#include "ui/contracts/app_context.h"
#include "ui/contracts/document_editor_access.h"
#include "ui/contracts/einvoice_access.h"
#include "ui/contracts/open_document.h"
#include "ui/einvoice/output_texts.h"
#include "ui/widgets/dialogs/notifications.h"
#include "ui/widgets/dialogs/pickers.h"
#include "ui/widgets/dialogs/progress.h"
#include "ui/widgets/look/qt_text.h"
#include "ui/widgets/look/window_log.h"
#include "ui/widgets/pdfa/verapdf_guide.h"

#include <QClipboard>
#include <QDir>
#include <QGuiApplication>

namespace orvedo::ui {

namespace {

namespace fs = std::filesystem;
using einvoice::OutputFormat;
using einvoice::OutputJob;
using einvoice::OutputKind;
using einvoice::OutputResult;
using einvoice::Remedy;

// The wording that differs by output kind, so that the steps in Output can stay the same for all
// of them.
struct KindTexts {
    const char* file_dialog; // with the syntax of an XRechnung
    const char* file_types;
    const char* progress;
    const char* explanation;
    const char* done;
};

KindTexts texts_of(OutputKind kind)
{
    switch (kind) {
    case OutputKind::xrechnung:
        return {"%1 XML speichern", "XML-Dateien (*.xml)", "KoSIT-Prüfung läuft",
            "Validiere mit KoSIT...\nDas XML wird erst bei grün gespeichert.\n\nDauer typischerweise 15-20 "
            "Sekunden.",
            "Erfolg"};
    case OutputKind::zugferd_xml:
        return {"ZUGFeRD CII XML speichern", "XML-Dateien (*.xml)", "ZUGFeRD-Vorbereitung",
            "Erzeuge und validiere ZUGFeRD-CII aus dem aktuellen Snapshot...", "ZUGFeRD CII erzeugt"};
    // The hybrid PDF takes the return below the switch, so the function has a result on each path.
    // Without a default label a compiler can warn when a new kind is added.
    case OutputKind::zugferd_pdf:
        break;
    }
    return {"ZUGFeRD Hybrid PDF-A speichern", "PDF-Dateien (*.pdf)", "ZUGFeRD-Erzeugung läuft",
        "Erzeuge ZUGFeRD Hybrid PDF-A...\nDas PDF wird erst bei erfolgreicher Validierung "
        "gespeichert.\n\nPDF → "
        "CII-XML → Validierung → Hybrid-PDF → PDF/A-Prüfung. Dauer ca. 20–40 Sek.",
        "ZUGFeRD PDF-A erzeugt"};
}

// Serves one attempt. format_ and refusal_ change on the way, so a new attempt should start with a
// new object.
class Output {
public:
    Output(AppContext& app, QWidget* window, const OutputFormat& format)
        : app_(app), window_(window), format_(format), texts_(texts_of(format.kind))
    {
    }

    bool is_possible()
    {
        // Checks again after the veraPDF guide reports success, because something else may still
        // be missing. The loop ends when the requirements are met, when the guide is declined, or
        // at a failure the guide cannot help with.
        for (;;) {
            OutputResult result;
            run_with_progress(window_, "Voraussetzungen werden geprüft",
                [&] { result = einvoice::check_requirements(format_); });
            if (result.ok())
                return true;
            const bool needs_verapdf = einvoice::describe(result.failure).remedy == Remedy::verapdf;
            if (needs_verapdf && guide_to_verapdf(window_))
                continue;
            // After a declined guide there is no further message, as the guide has already told
            // the user about veraPDF.
            if (!needs_verapdf)
                tell_failure(result);
            return false;
        }
    }

    OutputEnd write()
    {
        auto job = prepare();
        // refusal_ starts as not_saved, which covers the ways out of prepare that do not go
        // through refuse: a cancelled question and a save that left the document unsaved.
        if (!job)
            return refusal_;
        if (!confirm_files(job->snapshot))
            return OutputEnd::attachments_refused;
        // Must come before the file is chosen, since the suggested name and the dialog title both
        // depend on the syntax.
        choose_syntax(job->snapshot);
        const auto target = choose_file(einvoice::suggested_name(job->snapshot, format_));
        if (target.empty())
            return OutputEnd::no_file_chosen;
        write(*job, target);
        return OutputEnd::ran;
    }

private:
    void write(OutputJob& job, const fs::path& target)
    {
        // Set only now, because choose_syntax may have changed the syntax after the job was
        // prepared.
        job.format = format_;
        if (format_.kind == OutputKind::xrechnung)
            app_.notify(QString("XRechnung-XML-Export gestartet (%1)").arg(einvoice::to_text(format_.syntax)),
                Notice::info);
        OutputResult result;
        log_progress_window("DIALOG_OPEN");
        run_with_progress(window_, texts_.progress, [&](const Progress& progress) {
            progress.report(std::string(texts_.explanation));
            // Takes its own copy of progress: the function stays in the job, which lives on after
            // this callback has ended.
            job.cancelled = [progress] { return progress.is_cancelled(); };
            result = einvoice::write_output(job, target);
        });
        log_progress_window("DIALOG_CLOSE");
        // The status message comes first, as the dialogs below wait for the user.
        show_status(result);
        if (!result.ok())
            return tell_failure(result);
        notify_info(texts_.done, to_qt(success_text(result, format_)), window_);
        if (format_.kind == OutputKind::zugferd_pdf
            && notify_confirm("PDF öffnen", "ZUGFeRD Hybrid PDF-A jetzt öffnen?", window_))
            app_.open_file(to_qt(target));
        // Reached only after success, so a failed or cancelled run does not announce changed
        // documents.
        app_.documents_changed();
    }

    // Called right before and right after the progress window, so the log shows an open and a
    // close event for each XRechnung run.
    void log_progress_window(const char* event) const
    {
        if (format_.kind == OutputKind::xrechnung)
            window_log::log_event(event,
                {{"source", "xrechnung_tab.kosit_gate_progress"},
                    {"window", window_log::window_state(window_)}});
    }

    // The open invoice as it is stored, or as it would be. Nothing when the user must do something first.
    std::optional<OutputJob> prepare()
    {
        auto* editor = app_.document_editor();
        if (!editor || !editor->document().has_active_document())
            return refuse("Kein aktives Dokument",
                "Bitte zuerst im Dokumenteditor ein Dokument öffnen oder neu anlegen.",
                OutputEnd::no_document);
        // A reference to the editor's live document and not a copy. That is why is_saved() can be
        // asked again after saving.
        const auto& open = editor->document();
        if (open.form().current_doc_type != sales::DocumentType::INVOICE)
            return refuse("Hinweis", "XML-/PDF-Erzeugung nur für Rechnungen.", OutputEnd::no_invoice);
        if (!open.is_saved()) {
            // A closed invoice can neither be saved again nor written with unsaved changes, so the
            // only way on is to discard them.
            if (!open.can_edit())
                return refuse("Hinweis",
                    "Diese Rechnung ist abgeschlossen, im Editor stehen aber Änderungen. Bitte verwerfen Sie "
                    "diese zuerst.");
            const auto answer = ask_to_save();
            if (answer == Answer::cancel)
                return {};
            if (answer == Answer::no)
                return unsaved_job(open);
            // The second is_saved() decides whether saving worked. If it did not, the attempt ends
            // here without another message.
            editor->save();
            if (!open.is_saved())
                return {};
        }
        return stored_job(open);
    }

    // Records the reason, tells the user and returns nullopt, so a caller can leave with a single
    // return whatever optional it owes.
    std::nullopt_t refuse(
        const QString& title, const QString& message, OutputEnd refusal = OutputEnd::not_saved)
    {
        refusal_ = refusal;
        notify_warning(title, message, window_);
        return std::nullopt;
    }

    // In the archive an e-invoice belongs to a stored version. XRechnung files may be written without one.
    Answer ask_to_save()
    {
        // ZUGFeRD kinds are not asked: the answer is yes, and prepare saves at once. Only an
        // XRechnung can reach the unsaved path.
        if (format_.kind != OutputKind::xrechnung)
            return Answer::yes;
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
        // Has no snapshot id, because this state is not stored. The snapshot is built from what
        // the editor holds now.
        return OutputJob{
            .snapshot = std::move(build.snapshot), .repository = app_.repositories().sales_repo()};
    }

    std::optional<OutputJob> stored_job(const OpenDocument& open)
    {
        OutputJob job{.logo_path = open.form().logo_path, .repository = app_.repositories().sales_repo()};
        // Falls back to the document number when the document has no id.
        const auto id = text_or(open.form().current_doc_id, open.form().doc_number);
        auto stored = job.repository ? job.repository->get_document_snapshot(sales::DocumentType::INVOICE, id)
                                     : std::nullopt;
        // Also reached when there is no repository, as stored is then empty.
        if (!stored)
            return refuse("Fehler", "Der gespeicherte Snapshot konnte nicht geladen werden.");
        // Must be read before the next line moves the snapshot away.
        job.snapshot_id = text_at(*stored, "meta.snapshot_id");
        job.snapshot = std::move(*stored);
        // Additions are kept apart under the document number and merged only into invoices that
        // can no longer be edited. The merge changes the job's copy, not the stored snapshot.
        if (const auto store = app_.repositories().repo(); store && !open.can_edit())
            job.snapshot = einvoice::with_additions(std::move(job.snapshot),
                einvoice::EInvoiceAdditions(*store).load(sales::document_number(job.snapshot)));
        return job;
    }

    // A stored document may name any file of this computer: none leaves the house unseen.
    bool confirm_files(const Json& snapshot)
    {
        QStringList foreign;
        // Only files that exist and lie outside the attachments folder are collected. One question
        // covers them all; with none to name, the answer is yes without a dialog.
        for (const auto& file : pdf::attachment_files(get(snapshot, "attachments")))
            if (is_file(file.path) && !is_inside(file.path, get_document_attachments_root()))
                foreign << to_qt(file.path);
        return foreign.isEmpty()
            || notify_confirm("Anhänge",
                "Diese Dateien liegen außerhalb der Dokumentablage:\n\n" + foreign.join("\n")
                    + "\n\nSollen sie mit dem Dokument ausgegeben werden?",
                window_);
    }

    void choose_syntax(const Json& snapshot)
    {
        // Puts the syntax that will really be used into format_ and keeps the requested one for
        // comparison. If UBL was requested for a credit note and CII comes back, the two differ
        // and the user is told. A ZUGFeRD output takes over the change silently.
        const auto wanted = std::exchange(format_.syntax, einvoice::effective_syntax(snapshot, format_));
        if (format_.kind == OutputKind::xrechnung && format_.syntax != wanted)
            app_.notify(
                "Gutschrift wird als CII exportiert (UBL-Invoice mit BT-3=381 ist nicht KoSIT-konform).",
                Notice::warning);
    }

    fs::path choose_file(const std::string& name)
    {
        SettingsStore settings(get_config_path());
        // Starts in the folder of the last export, as resolved by the app.
        const QDir folder(app_.resolve_default_export_dir(to_qt(settings.get_xrechnung_last_export_dir())));
        const auto title = QString(texts_.file_dialog).replace("%1", einvoice::to_text(format_.syntax));
        // The file type follows the suggested name: a name ending in .xml passes ".xml" to the
        // dialog.
        const auto chosen = path_from_qt(ask_save_file(window_,
            {title, folder.filePath(to_qt(name)), QString(texts_.file_types) + ";;Alle Dateien (*)",
                to_qt(to_path(name).extension())}));
        // A cancelled dialog gives an empty path. The remembered folder then stays as it was, and
        // write ends with no_file_chosen.
        if (!chosen.empty())
            settings.set_xrechnung_last_export_dir(from_path(chosen.parent_path()));
        return chosen;
    }

    void show_status(const OutputResult& result)
    {
        const QString name = einvoice::to_text(format_.syntax);
        if (format_.kind != OutputKind::xrechnung)
            return;
        // Tells three ends apart: success, a failure without a validator status, and a file that
        // was not saved although there is a status to name.
        if (result.ok())
            app_.notify(name + "-XML erfolgreich erzeugt und KoSIT-validiert.", Notice::ok);
        else if (result.status.empty())
            app_.notify(name + "-XML-Export fehlgeschlagen.", Notice::error);
        else
            app_.notify(name + "-XML nicht gespeichert (KoSIT-Status: " + to_qt(result.status) + ").",
                Notice::warning);
    }

    void tell_failure(const OutputResult& result)
    {
        using enum einvoice::Failure;
        const auto& words = einvoice::describe(result.failure);
        // The order sorts the failures. A cancelled run needs no message, failures of content or
        // rules go to the findings dialog, and the rest gets a plain error unless missing bundles
        // or packs are the cause.
        if (result.failure == cancelled)
            return;
        if (result.failure == incomplete || result.failure == rejected || result.failure == rules_not_run)
            return offer_validator(result);
        if (words.remedy != Remedy::bundles && words.remedy != Remedy::packs)
            return notify_error(words.title, to_qt(result.message), window_);
        const bool of_bundle = words.remedy == Remedy::bundles;
        auto* tab = app_.neighbour<EInvoiceAccess>();
        // The question comes before the test of tab, so the message is shown even when no
        // e-invoice tab is there to open the window.
        if (notify_confirm(words.title, to_qt(result.message), window_,
                {.ok_text = of_bundle ? "Bundles öffnen" : "Profilpakete öffnen", .cancel_text = "Schließen"})
            && tab)
            of_bundle ? tab->open_bundle_window() : tab->open_pack_window();
    }

    void offer_validator(const OutputResult& result)
    {
        std::vector<DialogAction> actions;
        // Without a file there is nothing to open in a validator, so the dialog then gets no
        // actions of its own.
        if (!result.file.empty())
            actions = {
                {"validator", "Im Validator öffnen"}, {"copy", "Diagnose kopieren"}, {"close", "Schließen"}};
        auto action = show_findings_dialog(window_, build_failure_report(result), actions);
        // Choosing to copy ends the dialog, so it is shown again until the user picks something
        // else.
        while (action == "copy") {
            QGuiApplication::clipboard()->setText(to_qt(diagnosis_text(result)));
            toast("Diagnose-Metadaten wurden kopiert.", NoticeKind::info, window_);
            action = show_findings_dialog(window_, build_failure_report(result), actions);
        }
        if (action != "validator")
            return;
        // No profile, or a status from the validator, leads to the general way of opening the
        // file. A result with a profile and without a status goes to the ZUGFeRD validator
        // together with the findings and reports at hand.
        if (result.profile.empty() || !result.status.empty())
            return app_.open_validator_for_file(result.file, true);
        // The receiver takes plain yes or no values here, so a check without a verdict is handed
        // over as false.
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
    OutputFormat format_;
    KindTexts texts_;
    OutputEnd refusal_ = OutputEnd::not_saved;
};

}

bool can_write_output(AppContext& app, QWidget* window, const OutputFormat& format)
{
    // Looks only at the rules and programs for the format, so it can be asked without an open
    // invoice.
    return Output(app, window, format).is_possible();
}

OutputEnd write_output_file(AppContext& app, QWidget* window, const OutputFormat& format)
{
    // Does not repeat the check of requirements; callers do that beforehand through
    // can_write_output.
    return Output(app, window, format).write();
}

}
