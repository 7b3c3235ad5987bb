import { messageOf } from "../../../../shared/error-message";
import { type DiagramPage, renderDiagram } from "./diagram-engine";

/** Draws diagrams beside the page: a large one takes longer than anybody waits for a key. */
const scope = self as unknown as {
  onmessage: ((event: MessageEvent<DiagramOrder>) => void) | null;
  postMessage(answer: DiagramAnswer): void;
};

export type DiagramOrder = { readonly id: string; readonly text: string; readonly page: DiagramPage };
export type DiagramAnswer = { readonly id: string; readonly svg?: string; readonly error?: string };

scope.onmessage = async ({ data: { id, text, page } }) => {
  try {
    scope.postMessage({ id, svg: await renderDiagram(id, text, page) });
  } catch (error) {
    scope.postMessage({ id, error: messageOf(error) });
  }
};
