import { type Extension, StateEffect, type TransactionSpec } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { showToast } from "../../kit/toast";

const refusal = StateEffect.define<string>();

/** What a transaction filter answers in place of an edit, where the text doesn't show why nothing happens. */
export function refuseEdit(reason: string): TransactionSpec {
  return { effects: refusal.of(reason) };
}

let shown: string | null = null;

/** Tells the reasons given to `refuseEdit`. A key that is held down gets one notice. */
export const explainRefusedEdits: Extension = EditorView.updateListener.of(({ transactions }) => {
  const message = transactions.flatMap(({ effects }) => effects).find((effect) => effect.is(refusal))?.value;
  if (message === undefined || message === shown) return;
  shown = message;
  showToast({
    message,
    onDismiss() {
      if (shown === message) shown = null;
    },
  });
});
