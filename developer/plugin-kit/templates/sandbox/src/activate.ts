import type { SandboxActivate } from "@quimbel/plugin-sdk/sandbox";

const NAME = "Quimbel Kit Sandbox";

/** As the manifest declares them. */
const REFRESH = { id: "refresh", title: `Refresh ${NAME}` };
const SYNC = {
  id: "sync",
  title: `Sync ${NAME}`,
  triggers: [{ type: "startup" }, { type: "command", command: REFRESH.id }],
  concurrency: "skip-if-running",
} as const;

/** Runs once for the whole plug-in, which nobody sees, and once for each view. */
export const activate: SandboxActivate = async (context) => {
  if (context.kind === "controller") {
    // The command starts the job, since the job names it among its triggers.
    await context.api.commands.register(REFRESH, async () => {});
    await context.api.jobs.register(SYNC, async () => {
      // The place for one piece of work that can be stopped by its signal.
    });
    return () => {};
  }
  const root = document.getElementById("root");
  if (!root) throw new Error("The sandbox page root is missing.");
  const panel = document.createElement("section");
  panel.className = "quimbel-kit-sandbox-panel";
  panel.appendChild(document.createElement("h2")).textContent = `${NAME} panel`;
  root.replaceChildren(panel);
  await context.api.workspace.setViewTitle(`${NAME} panel`);
  return () => panel.remove();
};
