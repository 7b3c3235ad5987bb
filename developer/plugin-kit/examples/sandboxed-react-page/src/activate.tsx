/*
 * Serves two kinds of context with one `activate`: a controller registers a command and a job,
 * anything else renders the React panel into the page. Each path returns its own clean-up
 * function.
 */
import type { SandboxActivate } from "@quimbel/plugin-sdk/sandbox";
import { createRoot } from "react-dom/client";

const NAME = "Quimbel Example Sandboxed React Page";

const REFRESH = { id: "refresh", title: `Refresh ${NAME}` };
/**
 * `as const` keeps the trigger types and the concurrency as literals, where they would otherwise
 * widen to `string`.
 */
const SYNC = {
  id: "sync",
  title: `Sync ${NAME}`,
  triggers: [{ type: "startup" }, { type: "command", command: REFRESH.id }],
  concurrency: "skip-if-running",
} as const;

function Panel() {
  return (
    <section className="quimbel-example-sandboxed-react-page-panel">
      <h2>{`${NAME} panel`}</h2>
    </section>
  );
}

export const activate: SandboxActivate = async (context) => {
  // Returns before `document` is touched, so a controller needs no root element.
  if (context.kind === "controller") {
    await context.api.commands.register(REFRESH, async () => {});
    await context.api.jobs.register(SYNC, async () => {});
    return () => {};
  }
  const element = document.getElementById("root");
  if (!element) throw new Error("The sandbox page root is missing.");
  const root = createRoot(element);
  root.render(<Panel />);
  await context.api.workspace.setViewTitle(`${NAME} panel`);
  return () => root.unmount();
};
