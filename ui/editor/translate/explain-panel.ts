/*
 * Builds a button with a folding panel that asks a language model about a word, and a list of
 * checkboxes for meanings. Opening the panel starts explain unless an answer is there or on its
 * way; the answer is kept and draw shows it, while a failure offers another try. The variables
 * explanation and running carry this state between the functions, and running also tells whether a
 * reply still matters.
 */
import { failureMessage } from "../../../shared/error-message";
import { buildElement, type ElementChild, uniqueElementId } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import type { ExplainRequest, Explanation } from "../../records/ai/translation";
import { editorServices } from "../kit/services";
import "./explain-panel.css";

export interface ExplainPanelOptions {
  /** Made anew for each question, so that it holds what is so by then. */
  readonly request: () => Omit<ExplainRequest, "signal">;
  /** What stands below the explanation. */
  readonly choices: (explanation: Explanation) => ElementChild;
  readonly onToggle: (isOpen: boolean) => void;
}

/** A button that lets a model explain a word, and the panel in which it does. */
export interface ExplainPanel {
  /**
   * The caller places both elements; the button refers to the panel by its id.
   */
  readonly button: HTMLElement;
  readonly panel: HTMLElement;
  /** Draws the explanation's choices again. */
  refresh(): void;
  destroy(): void;
}

export function createExplainPanel(options: ExplainPanelOptions): ExplainPanel {
  const panel = buildElement("div", { class: "cm-explain", id: uniqueElementId("explain"), hidden: true });
  const button = createButton({
    label: "✦ Explain",
    kind: "quiet",
    small: true,
    onClick: toggle,
    attributes: { "aria-expanded": "false", "aria-controls": panel.id },
  });
  let explanation: Explanation | null = null;
  let running: AbortController | null = null;

  function toggle(): void {
    panel.hidden = !panel.hidden;
    button.setAttribute("aria-expanded", String(!panel.hidden));
    options.onToggle(!panel.hidden);
    // Closing the panel doesn't stop a request, so opening it again finds the answer or the wait.
    // After a failure both are null and opening asks anew.
    if (!panel.hidden && !explanation && !running) void explain();
  }

  async function explain(): Promise<void> {
    // The controller also marks this request: once running holds something else, its result is
    // dropped.
    const request = new AbortController();
    running = request;
    panel.replaceChildren(buildElement("p", { class: "cm-explain-note", role: "status", text: "Explaining…" }));
    try {
      const tools = await editorServices().languageTools?.();
      if (!tools) throw new Error("Explanations are not available here.");
      // The options are asked after the tools have loaded, so the request reflects the state at
      // that moment.
      const answer = await tools.explain({ ...options.request(), signal: request.signal });
      if (running !== request) return;
      explanation = answer;
      draw();
    } catch (error) {
      // After destroy has aborted the request, running is null and the resulting error isn't
      // shown.
      if (running === request) showFailure(failureMessage("Explanation failed.", error));
    } finally {
      // The check keeps a finished request from clearing the mark of a newer one.
      if (running === request) running = null;
    }
  }

  function draw(): void {
    // A refresh before the first answer leaves the waiting note or the failure in place.
    if (!explanation) return;
    const { provider, model, explanation: text } = explanation;
    panel.replaceChildren(
      buildElement("p", { class: "cm-explain-note", text: `Assistant: ${provider} · ${model}` }),
      buildElement("p", { class: "cm-explain-text", text }),
      buildElement("div", { class: "cm-explain-choices" }, options.choices(explanation)),
    );
  }

  function showFailure(message: string): void {
    const retry = createButton({ label: "Retry", small: true, onClick: () => void explain() });
    panel.replaceChildren(buildElement("p", { class: "cm-explain-failure", role: "alert", text: message }), retry);
  }

  return {
    button,
    panel,
    refresh: draw,
    destroy() {
      // Aborting comes first, since clearing running loses the only hold on the controller.
      running?.abort();
      running = null;
    },
  };
}

/** A list of meanings to tick. */
export function meaningChoices(
  label: string,
  meanings: readonly string[],
  { isTicked, onTick }: { isTicked(meaning: string): boolean; onTick(meaning: string, ticked: boolean): void },
): HTMLElement {
  return buildElement(
    "fieldset",
    { class: "cm-explain-meanings" },
    buildElement("legend", { text: label }),
    meanings.map((meaning) => {
      const box = buildElement("input", {
        type: "checkbox",
        // The handler runs on a later change, when box has long been assigned.
        onChange: () => onTick(meaning, box.checked),
      });
      box.checked = isTicked(meaning);
      return buildElement("label", { class: "kit-check" }, box, buildElement("span", { text: meaning }));
    }),
  );
}
