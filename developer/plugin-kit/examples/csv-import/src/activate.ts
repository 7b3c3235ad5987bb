import type { PluginJobReason } from "@quimbel/plugin-api";
import type { SandboxActivate, SandboxControllerApiV1, SandboxViewApiV1 } from "@quimbel/plugin-sdk/sandbox";
import { CSV_STATUS_STORAGE_KEY, type CsvWorkflowStatus, runCsvImportWorkflow } from "./workflow";

const TITLE = "CSV property import";

const COMMAND = { id: "import-now", title: "Preview CSV property import" };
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
    if (reason !== "asset-change" || (await api.settings.get("watchForChanges"))) {
      await runCsvFromSandbox(api, reason, signal);
    }
  });
  return async () => {
    await job.destroy();
    await command.destroy();
  };
};

export function runCsvFromSandbox(
  api: SandboxControllerApiV1,
  reason: PluginJobReason,
  signal: AbortSignal,
): Promise<CsvWorkflowStatus> {
  const ports = {
    ...{ assets: api.assets, metadata: api.metadata, notes: api.notes, settings: api.settings },
    statusStorage: api.storage.local,
    now: () => new Date().toISOString(),
    confirmPreview: ({ message }: { readonly message: string }) =>
      api.dialogs.confirm({
        ...{ title: "Apply CSV property preview?", message },
        ...{ confirmLabel: "Apply updates", cancelLabel: "Keep preview only" },
      }),
  };
  return runCsvImportWorkflow(ports, { reason, signal });
}

async function showPanel(api: SandboxViewApiV1): Promise<() => void> {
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
  const button = add("button", "Preview import");
  const status = add("p", "");
  status.setAttribute("role", "status");
  button.addEventListener("click", async () => {
    await api.jobs.run(JOB.id);
    const last = (await api.storage.local.get(CSV_STATUS_STORAGE_KEY)) as CsvWorkflowStatus | null;
    status.textContent = last?.guidance ?? "";
  });
  root.replaceChildren(panel);
  await api.workspace.setViewTitle(TITLE);
  return () => panel.remove();
}
