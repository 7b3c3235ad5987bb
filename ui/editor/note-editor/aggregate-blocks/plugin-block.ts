import { type EditorView, WidgetType } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import type { MarkdownBlockRequest } from "../../kit/preview/ports";
import { previewServices } from "../../kit/preview/services";
import { BlockHost, blockHostOf, knownHeight } from "../stored-blocks/block-host";

/** A block that a plug-in shows. The plug-ins' host finds its settings and what draws it. */
export class PluginBlock extends WidgetType {
  constructor(
    private readonly body: string,
    private readonly noteId: string,
    private readonly readOnly: boolean,
  ) {
    super();
  }

  override eq(other: PluginBlock): boolean {
    return other.body === this.body && other.noteId === this.noteId && other.readOnly === this.readOnly;
  }

  override get estimatedHeight(): number {
    return knownHeight(this.body);
  }

  override toDOM(view: EditorView): HTMLElement {
    const { body, noteId, readOnly } = this;
    const host = new BlockHost(view, "cm-quimbel-plugin-block-host", "Plugin block");
    host.begin(body, () => {});
    const element = buildElement("div");
    host.show(element);
    const plugins = previewServices().markdownBlockHost?.();
    if (!plugins) {
      element.append(buildElement("pre", null, buildElement("code", { text: body })));
      return host.element;
    }
    // These two cover either order of events. If the clean-up runs first, `end` still does
    // nothing, and the late mount sees `isGone` and destroys itself; if the mount comes first, the
    // clean-up calls its `destroy`.
    let isGone = false;
    let end = () => {};
    host.own(() => {
      isGone = true;
      end();
    });
    // The plug-in reports a block without its note, so the note ID is added here before the step
    // is recorded.
    const onSetup: MarkdownBlockRequest["onSetup"] = ({ id: blockId, type, props }, before) =>
      host.addStep({ noteId, blockId, type, props }, before);
    const request = { rawBody: body, sourceNote: { id: noteId }, readOnly, interactive: !readOnly, onSetup };
    plugins.mount(element, request).then(
      (mounted) => {
        end = () => mounted.destroy();
        if (isGone) end();
      },
      // The plug-ins' host has said in the element what went wrong.
      () => {},
    );
    return host.element;
  }

  /**
   * The host is looked up from the element, since CodeMirror may have passed the DOM on to an
   * equal widget that never drew it.
   */
  override destroy(element: HTMLElement): void {
    blockHostOf(element)?.destroy();
  }

  override ignoreEvent(): boolean {
    return true;
  }
}
