/*
 * Registers the background refresh and connects the Jira workflow to the host. A run starts from
 * the command or the timer, reads the stored consent, and hands the workflow a set of ports that
 * turn its calls into named host requests. Only a manual run ends with a message about its status.
 */
import type { LivePluginApiV1 } from "@quimbel/plugin-api";
import { AUTO_APPLY_CONSENT_KEY, describeStatus, type JiraWorkflowPorts, runJiraWorkflow } from "./workflow";
import { confirmationOf, fixedMappings } from "./workflow-core";

const COMMAND = { id: "refresh", title: "Refresh notes from Jira" };
/**
 * The command trigger refers to the command by its id, so both read it from the same constant.
 */
const JOB = {
  id: "refresh-notes",
  title: "Refresh notes from Jira",
  triggers: [
    { type: "command", command: COMMAND.id },
    { type: "interval-while-active", minutes: 30 },
  ],
  concurrency: "skip-if-running",
} as const;

/** Lets notes follow their issues every half hour, and when somebody asks for it. */
export async function registerRefresh({ commands, jobs, request }: LivePluginApiV1): Promise<void> {
  // The command starts the job, which does the work.
  await commands.register(COMMAND, () => undefined);
  await jobs.register(JOB, async ({ reason, signal, checkpoint }) => {
    // Read anew in each run. Only a stored true counts as consent; an absent value or a text such
    // as "true" doesn't.
    const consent = await request("storage.get", { area: "local", key: AUTO_APPLY_CONSENT_KEY });
    const status = await runJiraWorkflow(portsOf(request), {
      ...{ reason, signal, checkpoint, mappings: fixedMappings() },
      scheduledAutoApplyConfirmed: consent === true,
    });
    if (reason !== "manual") return;
    // Not awaited: the work is done, whenever somebody reads this.
    const options = { title: COMMAND.title, message: describeStatus(status) };
    // As nobody awaits the dialog, its failure is caught here; otherwise it would become an
    // unhandled rejection.
    request("dialogs.message", { options }).catch(console.error);
  });
}

/** What the background job reaches. Its own calls go by their names. */
function portsOf(request: LivePluginApiV1["request"]): JiraWorkflowPorts {
  // The cast only tells the compiler what to expect. Nothing checks the answer's shape at run
  // time.
  const ask = async <Result>(...call: Parameters<typeof request>) => (await request(...call)) as Result;
  return {
    search: { query: (query, options) => ask("search.query", { query, options }) },
    network: { request: (each) => ask("network.request", { request: each }) },
    notes: {
      updatePropertiesBatch: (operations, options) => ask("notes.updatePropertiesBatch", { operations, options }),
    },
    settings: { get: (key) => request("settings.get", { key }) },
    secrets: { has: (key) => ask("secrets.has", { key }) },
    statusStorage: { set: (key, value) => ask("storage.set", { area: "local", key, value }) },
    now: () => new Date().toISOString(),
    delay: (milliseconds, signal) =>
      new Promise((resolve, reject) => {
        const timer = setTimeout(resolve, milliseconds);
        // Clears the timer and rejects, so that a cancelled run doesn't sit out a wait of up to a
        // minute between two attempts.
        signal.addEventListener("abort", () => {
          clearTimeout(timer);
          reject(new Error("The run was cancelled."));
        });
      }),
    // When the answer also permits later runs, the question says so, because the same yes then
    // covers more than this preview.
    confirmPreview: ({ message, isConsent }) => {
      const consent = isConsent ? " From now on, this happens without a question." : "";
      return ask("dialogs.confirm", { options: confirmationOf(message + consent) });
    },
  };
}
