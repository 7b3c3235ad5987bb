import type { NoteProjection } from "../../editor/surfaces/projection/contracts";
import { findHeadingById } from "../commands/heading-evidence";
import type { MindmapArrangement, MindmapCommandMapping } from "../contracts/commands";
import type { MindmapIdentity } from "../contracts/identity";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapControllerState } from "../contracts/internals";
import type { MindmapHeadingRecord, MindmapSourceModel } from "../contracts/source";
import type { MindmapPreviewEvidence, MindmapTextBlock } from "../contracts/text-blocks";
import { createMindmapIdentityReconciler } from "../identity/reconciler";
import { reconcileMindmapState } from "../identity/view-state";
import { parseMindmapSource } from "../source/parse-source";
import { buildBlockPreviewEvidence } from "../text-blocks/evidence";

type Follow = (state: MindmapControllerState) => Partial<MindmapControllerState>;

/** The note as a map last read it, with the names of its headings and blocks. */
export class TrackedNote {
  source: MindmapSourceModel;
  identity: MindmapIdentity;
  private readonly reconciler = createMindmapIdentityReconciler();
  private mapping: MindmapCommandMapping | MindmapArrangement | null = null;
  private isNew = true;
  private evidence: MindmapPreviewEvidence | null = null;
  private blocks: { readonly sections: number; readonly records: readonly MindmapTextBlock[] } | null = null;
  /** The headings whose text was asked for: their blocks keep their names from then on. */
  private readonly readIds = new Set<string>();

  constructor(private readonly projection: NoteProjection) {
    const { text = "", revision } = projection.getCurrent();
    this.source = parseMindmapSource(text, revision);
    this.identity = this.reconciler.reconcile(this.source);
  }

  /** What becomes of the headings that the next text's command names. */
  expect(mapping: MindmapCommandMapping | MindmapArrangement | null): void {
    this.mapping = mapping;
  }

  /** Reads the note again if it has changed. The answer lets a state follow its headings; null without a change. */
  refresh(): Follow | null {
    const { text, revision } = this.projection.getCurrent();
    // What can't be read now may come back, with all that was folded in it.
    const hasChanged = text !== undefined && revision !== this.source.revision;
    if (!hasChanged && !this.isNew) return null;
    this.isNew = false;
    if (hasChanged) {
      this.source = parseMindmapSource(text, revision);
      this.identity = this.reconciler.reconcile(this.source, { commandMapping: this.mapping });
      this.mapping = null;
      this.blocks = null;
    }
    const { identity } = this;
    return (state) => reconcileMindmapState(state, identity);
  }

  findHeading(name: string): MindmapHeadingRecord | null {
    return findHeadingById(this.source, this.identity.currentIdToKey.get(name) ?? name);
  }

  /**
   * The blocks of text below some headings, together with those that were asked for before; or of the whole note. Unchanged
   * ones keep their ids.
   */
  getTextBlocks(keys?: ReadonlySet<string>): readonly MindmapTextBlock[] {
    const { displayIds } = this.identity;
    const sections = [MINDMAP_ROOT_ID, ...displayIds.keys()].filter((key) => {
      if (!keys) return true;
      const id = displayIds.get(key) ?? key;
      if (keys.has(key)) this.readIds.add(id);
      return this.readIds.has(id);
    });
    // Both lists begin with all that was asked for, so the longer one has what the other has.
    if (this.blocks && this.blocks.sections >= sections.length) return this.blocks.records;
    const evidence = buildBlockPreviewEvidence(this.source.content, this.source, this.evidence);
    this.evidence = evidence;
    const found = sections.flatMap((key) => evidence.recordsOf(key));
    const names = this.reconciler.reconcilePreviews(this.source, found);
    this.blocks = { sections: sections.length, records: renameBlocks(found, names) };
    return this.blocks.records;
  }

  dispose(): void {
    this.reconciler.dispose();
  }
}

function renameBlocks(
  blocks: readonly MindmapTextBlock[],
  names: ReadonlyMap<string | number, string>,
): readonly MindmapTextBlock[] {
  const renamed = new Map<string, MindmapTextBlock>();
  // From the end, so that what is nested in a block has its name already.
  for (const block of blocks.toReversed()) {
    renamed.set(block.id, {
      ...block,
      id: names.get(block.id) ?? block.id,
      parentId: names.get(block.parentId) ?? block.parentId,
      children: block.children.length === 0 ? block.children : block.children.map(({ id }) => renamed.get(id)!),
    });
  }
  return blocks.map(({ id }) => renamed.get(id)!);
}
