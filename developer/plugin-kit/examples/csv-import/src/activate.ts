/*
 * Connects the CSV import to the application, in two roles that the context's kind tells apart.
 * The controller registers a command and a job, and the job runs the workflow with ports made from
 * the sandbox API. The view draws a panel whose button starts that same job. The two share no
 * variables: the workflow stores its status under a key, and the panel reads it from there
 * whenever the job's subscription calls.
 */
import type { PluginJobReason } from "@quimbel/plugin-api";
import type { SandboxActivate, SandboxControllerApiV1, SandboxViewApiV1 } from "@quimbel/plugin-sdk/sandbox";
import { CSV_STATUS_STORAGE_KEY, type CsvWorkflowStatus, runCsvImportWorkflow } from "./workflow";

const TITLE = "CSV property import";

const COMMAND = { id: "import-now", title: "Preview CSV property import" };
/**
 * The command's id is a trigger here, which is why the command's own handler is empty. "csvPath"
 * is the setting from which the workflow reads the file's path, so both must keep the same key.
 */
const JOB = {
  id: "import-csv",
  title: "Preview CSV property import",
  triggers: [
    { type: "command", command: COMMAND.id },
    { type: "asset-change", pathSetting: "csvPath" },
  ],
  concurrency: "skip-if-running",
} as const;

export const activate: SandboxActivate = async (context) => {
  if (context.kind === "view") return showPanel(context.api);
  const { api } = context;
  const command = await api.commands.register(COMMAND, async () => {});
  const job = await api.jobs.register(JOB, async ({ reason, signal }) => {
    // Only a changed file depends on the setting. A run for any other reason goes ahead without
    // asking for it.
    if (reason !== "asset-change" || (await api.settings.get("watchForChanges"))) {
      await runCsvFromSandbox(api, reason, signal);
    }
  });
  // Undone in reverse order: the job names the command as a trigger, so it goes first.
  return async () => {
    await job.destroy();
    await command.destroy();
  };
};

/**
 * Hands the workflow the parts of the API that it needs. As `scheduledAutoApplyConfirmed` is
 * false, no run writes before somebody has agreed in the dialog.
 */
export function runCsvFromSandbox(
  api: SandboxControllerApiV1,
  reason: PluginJobReason,
  signal: AbortSignal,
): Promise<CsvWorkflowStatus> {
  const ports = {
    ...{ assets: api.assets, metadata: api.metadata, notes: api.notes, settings: api.settings },
    statusStorage: api.storage.local,
    now: () => new Date().toISOString(),
    async confirmPreview({ message }: { readonly message: string }) {
      const isAgreed = await api.dialogs.confirm({
        ...{ title: "Apply CSV property preview?", message },
        ...{ confirmLabel: "Apply updates", cancelLabel: "Keep preview only" },
      });
      // A refusal counts at any time, but a consent only while the run still goes on. A late one
      // is turned into false, after the person has been told.
      if (!isAgreed || !signal.aborted) return isAgreed;
      // A run ends after 15 minutes, and its question stands open for as long as nobody answers.
      const ended = "The import had ended before you answered. Nothing was changed. Import again.";
      await api.dialogs.message({ title: TITLE, message: ended });
      return false;
    },
  };
  return runCsvImportWorkflow(ports, { reason, signal, scheduledAutoApplyConfirmed: false });
}

async function showPanel(api: SandboxViewApiV1): Promise<() => Promise<void>> {
  const root = document.getElementById("root");
  if (!root) throw new Error("The sandbox page root is missing.");
  const panel = document.createElement("main");
  panel.className = "csv-sandbox-import-panel";
  const add = (tag: string, text: string) => {
    const element = panel.appendChild(document.createElement(tag));
    element.textContent = text;
    return element;
  };
  add("h2", TITLE);
  add("p", "The host reads one indexed CSV and confirms a conditional preview before writing.");
  add("button", "Preview import").addEventListener("click", () => void api.jobs.run(JOB.id));
  const guidance = add("p", "");
  guidance.setAttribute("role", "status");
  const problems = add("ul", "");
  // Before the first run nothing is stored, which leaves the text and the list empty. The list is
  // replaced as a whole, so no problem of an earlier run stays.
  const showStatus = async () => {
    const last = (await api.storage.local.get(CSV_STATUS_STORAGE_KEY)) as CsvWorkflowStatus | null;
    guidance.textContent = last?.guidance ?? "";
    problems.replaceChildren(
      ...(last?.diagnostics ?? []).map(({ code, coordinate }) => {
        const item = document.createElement("li");
        item.textContent = `Row ${coordinate.row}: ${PROBLEMS[code]}`;
        return item;
      }),
    );
  };
  root.replaceChildren(panel);
  await api.workspace.setViewTitle(TITLE);
  // Tells of each run, also of those that the file itself has started.
  const runs = await api.jobs.subscribe(() => void showStatus());
  return async () => {
    await runs.destroy();
    panel.remove();
  };
}

/**
 * Typed by the codes of the diagnostics, so a new code without a sentence here doesn't compile.
 */
const PROBLEMS: Readonly<Record<CsvWorkflowStatus["diagnostics"][number]["code"], string>> = {
  "blank-record": "It is empty.",
  "malformed-record": "It has more or fewer cells than the first.",
  "missing-identity": "It doesn’t tell which note is meant.",
  "invalid-identity": "What tells the note can’t be read.",
  "duplicate-source-identity": "Another row names the same note.",
  "unmatched-identity": "No note has this.",
  "duplicate-note-match": "Several notes have this. All of them follow.",
  "invalid-conversion": "A cell can’t be read.",
};
