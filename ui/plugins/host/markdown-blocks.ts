/*
 * Shows a plug-in's block inside a note and keeps it in step with the stored settings and the
 * registered plug-ins. The host makes one shown block per mount and passes refreshes on to those
 * that are still there. A refresh reads the stored block, works out what should be visible, and
 * then leaves it alone, hands new settings to the running instance, or clears the surface and
 * draws anew. Since reading and rendering take time, a turn counter drops overtaken reads, and the
 * current drawing decides whether a failure may still change the surface.
 */
import { asPlainObject, jsonEqual } from "../../../shared/json/values";
import type { MarkdownBlockHost, MarkdownBlockRequest, MountedBlock } from "../../editor/kit/preview/ports";
import { readStoredBlock } from "../../editor/note-editor/stored-blocks/stored-block";
import { buildElement } from "../../kit/build-element";
import { readBlockAnchorBody } from "../../records/editor/block-anchors";
import type { NoteBlock } from "../../records/editor/note-blocks";
import {
  type BlockConfig,
  type BlockConfigSchema,
  validateMarkdownBlockConfig,
} from "../../records/plugin-api/block-config";
import type { MarkdownBlockInstance } from "../../records/plugin-api/native-api";
import type { ReportPluginError } from "../contracts/errors";
import type { ContributionLookup, MarkdownBlockRecord } from "../contracts/registry";
import { ScopedVault } from "../services/scoped-vault";
import { type BlockProblem, createBlockProblem, createBlockTools } from "./block-parts";
import { PLUGIN_ROOT_ATTRIBUTE } from "./plugin-styles";
import { withTimeLimit } from "./time-limit";
import type { PluginTimers } from "./timers";
import "./markdown-blocks.css";

export interface BlockConfigRequest {
  readonly noteId: string;
  readonly blockId: string;
  readonly title: string;
  readonly schema: BlockConfigSchema;
  /**
   * What is stored now, which need not fit `schema`: a block is also edited to repair it.
   */
  readonly config: BlockConfig;
}

export interface MarkdownBlockPorts {
  readonly registry: ContributionLookup;
  /** Whether the plug-ins of this vault are still on their way. */
  isStarting(): boolean;
  /** Lets the person change the settings of a block. Null when they changed their mind. */
  editBlockConfig(request: BlockConfigRequest): Promise<BlockConfig | null>;
  openPluginSettings(): void;
  readonly reportError: ReportPluginError;
  readonly timers: PluginTimers;
}

/**
 * The message of the time limit in `draw` spells this out as 10 seconds, so the two have to change
 * together.
 */
const RENDER_MS = 10_000;

/** Shows blocks of plug-ins wherever a note is shown, and keeps them as note and plug-ins are. */
export class PluginMarkdownBlocks implements MarkdownBlockHost {
  /**
   * Blocks leave this set when they are destroyed, so a later refresh no longer reaches them.
   */
  private readonly blocks = new Set<ShownBlock>();

  constructor(private readonly ports: MarkdownBlockPorts) {}

  /**
   * Resolves once the first content stands there, which for a drawing means after the plug-in's
   * rendering has ended, failed or run out of time.
   */
  async mount(element: HTMLElement, request: MarkdownBlockRequest): Promise<MountedBlock> {
    const block = new ShownBlock(element, request, this.ports);
    this.blocks.add(block);
    const destroy = () => {
      this.blocks.delete(block);
      block.destroy();
    };
    request.signal?.addEventListener("abort", destroy, { once: true });
    if (request.signal?.aborted) destroy();
    await block.refresh();
    return { destroy };
  }

  /** Call it when plug-ins came, went or changed. */
  refresh(): void {
    // Nothing waits for the blocks, so a slow plug-in doesn't hold up the others.
    for (const block of this.blocks) void block.refresh();
  }
}

/** What a block shows, as far as it can be told beforehand. */
type Content =
  | { readonly kind: "waiting" }
  | {
      readonly kind: "problem";
      readonly problem: BlockProblem;
      /** Of settings that don't fit, which may be of an earlier version of the plug-in. */
      readonly record?: MarkdownBlockRecord;
      /**
       * Null when the note has no settings for this block; then there is nothing to edit either.
       */
      readonly block: NoteBlock | null;
    }
  | {
      readonly kind: "drawn";
      readonly record: MarkdownBlockRecord;
      readonly block: NoteBlock;
      readonly config: BlockConfig;
    };

/**
 * One run of a plug-in's `render`. The object itself serves as a token: whoever holds it compares
 * it with `this.drawing` to see whether it is still the current one. `instance` stays empty until
 * the rendering has answered.
 */
interface Drawing {
  readonly pluginId: string;
  readonly controller: AbortController;
  instance: MarkdownBlockInstance;
}

class ShownBlock {
  private readonly surface = buildElement("div", { class: "plugin-block-surface" });
  private readonly tools: ReturnType<typeof createBlockTools> | null;
  private readonly vault = ScopedVault.current();
  private readonly blockId: string | null;
  private readonly stopListening: () => void;
  /**
   * What was last decided on, not what has finished drawing. Null makes the next refresh draw in
   * any case.
   */
  private content: Content | null = null;
  private drawing: Drawing | null = null;
  /**
   * Goes up with each refresh and on destroy; a read that comes back under an older number is
   * dropped.
   */
  private turn = 0;

  constructor(
    private readonly element: HTMLElement,
    private readonly request: MarkdownBlockRequest,
    private readonly ports: MarkdownBlockPorts,
  ) {
    // Null when the body can't be read as an anchor. The block then shows the same problem as one
    // whose settings are gone.
    this.blockId = readBlockAnchorBody(request.rawBody)?.id ?? null;
    const mayEdit = request.interactive && !request.readOnly;
    this.tools = mayEdit ? createBlockTools(() => this.edit()) : null;
    element.classList.add("plugin-block");
    element.replaceChildren(...(this.tools ? [this.tools.element] : []), this.surface);
    // Without a vault there is nothing to listen to, so stopping does nothing.
    this.stopListening =
      this.vault?.listen((data) => data.onNoteBlocksChange(request.sourceNote.id, () => void this.refresh())) ??
      (() => {});
  }

  /** Draws the block anew if it shows anything else than it should. */
  async refresh(): Promise<void> {
    this.turn += 1;
    const { turn } = this;
    const block = await this.readBlock();
    // Reads can overtake each other. If refresh 1 is still reading when refresh 2 starts,
    // `this.turn` is 2 and the answer of the first is ignored.
    if (turn !== this.turn) return;
    const content = this.contentOf(block);
    const before = this.content;
    if (isSameContent(before, content)) return;
    // Set before anything is drawn, so that a refresh during a slow rendering finds the same
    // content and doesn't start it again.
    this.content = content;
    const record = "record" in content && content.record;
    // Editing is offered only if the plug-in declares at least one setting. It is also offered for
    // settings that don't fit, since that kind of problem carries a record.
    this.tools?.offer(Boolean(record && Object.keys(record.configSchema.properties).length > 0));
    const { instance } = this.drawing ?? {};
    // Records are compared by identity, so a plug-in that was registered anew never gets its
    // settings through an old instance. While the rendering still runs, the instance is empty and
    // has no `update`, which leads to a new drawing.
    if (before?.kind === "drawn" && content.kind === "drawn" && before.record === content.record && instance?.update) {
      await this.guarded(content.record, "block-update", () => instance.update!(content.config));
      return;
    }
    this.clear();
    if (content.kind === "drawn") await this.draw(content);
    else if (content.kind === "problem") this.surface.append(createBlockProblem(content.problem));
    else this.surface.append(buildElement("p", { class: "plugin-block-waiting", role: "status", text: "Loading…" }));
  }

  private async readBlock(): Promise<NoteBlock | null> {
    const { vault, blockId, request } = this;
    if (!vault || blockId === null) return null;
    // Pasted from another note, it takes its settings along.
    const mayAdopt = request.interactive && !request.readOnly;
    // A failed read counts as no settings, so the block shows a problem instead of rejecting the
    // refresh.
    return vault.run((data) => readStoredBlock(data, request.sourceNote.id, blockId, mayAdopt)).catch(() => null);
  }

  /**
   * Goes from the outside in: vault, stored block, plug-in, settings. The first thing that is
   * missing decides what is shown.
   */
  private contentOf(block: NoteBlock | null): Content {
    const { ports, request, vault } = this;
    const problem = (message: string, action?: BlockProblem["action"]) => ({
      ...({ kind: "problem", block } as const),
      problem: { message, action, source: request.rawBody, settings: block?.props },
    });
    if (!vault) return problem("Plugin blocks are shown only in your own vault.");
    if (!block) return problem("This note no longer has the settings of this block.");
    const record = ports.registry.get("markdownBlocks", block.type);
    if (!record) {
      // Early on, a missing plug-in may still arrive, so it isn't called off yet.
      if (ports.isStarting()) return { kind: "waiting" };
      return problem("The plugin that draws this block isn’t on.", {
        label: "Open plugin settings",
        run: ports.openPluginSettings,
      });
    }
    const result = validateMarkdownBlockConfig(record.configSchema, block.props["config"]);
    // The record goes along with the problem so that the person can still open the settings and
    // correct them.
    return result.ok ? { kind: "drawn", record, block, config: result.config } : { ...problem(result.message), record };
  }

  private async draw({ record, block, config }: Content & { readonly kind: "drawn" }): Promise<void> {
    const { ports } = this;
    const { sourceNote, readOnly, interactive } = this.request;
    const { pluginId, globalId, configSchema } = record;
    const controller = new AbortController();
    const container = buildElement("div", { [PLUGIN_ROOT_ATTRIBUTE]: pluginId });
    this.surface.append(container);
    const input = Object.freeze({
      version: 1 as const,
      blockId: block.id,
      typeId: globalId,
      configVersion: configSchema.version,
      config,
      sourceNote: Object.freeze({ id: sourceNote.id }),
      workspaceContext: Object.freeze({ kind: "personal" as const }),
      readOnly,
      interactive: interactive && !readOnly,
      signal: controller.signal,
    });
    const drawing: Drawing = { pluginId, controller, instance: {} };
    // Set before the plug-in's code is called, so that `clear` can abort this drawing from its
    // first moment.
    this.drawing = drawing;
    // The async wrapper turns an error thrown at once into a rejection, and a `render` that
    // returns nothing into an empty instance.
    const rendering = (async () => ((await record.render(container, input)) ?? {}) as MarkdownBlockInstance)();
    try {
      drawing.instance = await withTimeLimit(rendering, {
        timers: ports.timers,
        limitMs: RENDER_MS,
        code: "markdown-block.render-timeout",
        message: "The block took longer than 10 seconds to draw.",
        signal: controller.signal,
      });
    } catch (error) {
      // Whatever still comes of it has no place any more.
      void rendering.then((late) => late.destroy?.()).catch(() => undefined);
      // Another drawing, or none, has taken its place, so this failure is neither reported nor
      // shown.
      if (this.drawing !== drawing) return;
      ports.reportError(error, { pluginId, phase: "block-render" });
      // Aborts the plug-in's signal and takes away whatever it had half drawn before the problem
      // is shown.
      this.clear();
      const again = { label: "Try again", run: () => this.drawAgain() };
      const message = "This block couldn’t be drawn.";
      const { rawBody: source } = this.request;
      this.surface.append(createBlockProblem({ message, action: again, source, settings: block.props }));
    }
  }

  private drawAgain(): void {
    // Otherwise the refresh would find the same content as before and leave the failure standing.
    this.content = null;
    void this.refresh();
  }

  private clear(): void {
    const { drawing } = this;
    // Let go of first, so that a rendering which fails because of the abort below finds that it is
    // no longer the current one.
    this.drawing = null;
    // While it stands in the page, it can still tell where somebody was typing.
    drawing?.controller.abort("block-replaced");
    this.surface.replaceChildren();
    if (drawing) void this.guarded(drawing, "block-destroy", () => drawing.instance.destroy?.());
  }

  /** Runs code of the plug-in, whose failure concerns nobody else. */
  private async guarded(
    { pluginId }: { readonly pluginId: string },
    phase: string,
    work: () => unknown,
  ): Promise<void> {
    try {
      // Awaited, so that a promise rejected by the plug-in is caught just like an error it throws
      // directly.
      await work();
    } catch (error) {
      this.ports.reportError(error, { pluginId, phase });
    }
  }

  /** Gives what the person has to know when their change isn't stored. */
  private async edit(): Promise<string> {
    // Taken before the dialog opens, so the edit goes by the settings the person began with, even
    // if the block is refreshed meanwhile.
    const { content, vault, ports, request } = this;
    if (!content || !("record" in content) || !content.record || !content.block || !vault) return "";
    const { record, block } = content;
    const { title, globalId: type, configSchema: schema } = record;
    // The dialog needs an object, but the comparison below uses the raw stored value, as only that
    // can equal what the vault holds.
    const current = asPlainObject(block.props["config"]) as BlockConfig;
    const place = { noteId: request.sourceNote.id, blockId: block.id };
    const config = await ports.editBlockConfig({ ...place, title: title || type, schema, config: current });
    if (!config) return "";
    const edit = { blockId: block.id, type, expectedConfig: block.props["config"], config };
    const { status } = await vault.run((data) => data.updatePluginBlockConfig(request.sourceNote.id, edit));
    // Runs whatever the outcome, so a stale edit also brings up the newer settings. Nothing waits
    // for it.
    void this.refresh();
    if (status === "updated") {
      // Told only of a change that was really stored, with the block as it is now first and its
      // earlier properties second.
      request.onSetup?.({ id: block.id, type, props: { ...block.props, config } }, block.props);
    }
    if (status === "stale") return "This block changed while you were editing it. Open Edit block again.";
    return status === "updated" ? "" : "This block no longer exists in the note.";
  }

  destroy(): void {
    // A read that is still under way comes back under an old number and draws nothing into the
    // emptied element.
    this.turn += 1;
    this.stopListening();
    this.clear();
    this.element.replaceChildren();
  }
}

/**
 * Decides whether a refresh can leave everything as it is. Drawn blocks need the same record and
 * equal stored data; problems also need the same message, since their source and settings are
 * shown with it. Two waiting contents are the same, and null differs from all of them.
 */
function isSameContent(a: Content | null, b: Content): boolean {
  if (a?.kind === "drawn" && b.kind === "drawn") return a.record === b.record && jsonEqual(a.block, b.block);
  if (a?.kind === "problem" && b.kind === "problem") {
    return a.problem.message === b.problem.message && a.record === b.record && jsonEqual(a.block, b.block);
  }
  return a?.kind === b.kind;
}
