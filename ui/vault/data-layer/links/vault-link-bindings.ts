/*
 * Ties the links of notes to the ids of their targets, so that a link can keep its note when
 * titles change. Bindings are updated when a note's body is saved and when the index reports
 * changes, and they are read again when their file changes. Each of these first brings the
 * document up to date and then calls `changed`, which recomputes where links lead before it tells
 * the listeners. Until the document is prepared, index changes are passed over, and a body is
 * followed just on request or with rewrites.
 */
import { inSlices } from "../../../../shared/slices";
import {
  createTargetLinkBinding,
  createTombstoneLinkBinding,
  createUnresolvedLinkBinding,
  linkBindingKey,
} from "../../../note/links/link-bindings";
import type { LinkBindingRewrite } from "../../../note/links/ports";
import type { LinkBinding, LinkTargetSpec } from "../../../note/links/records";
import { collectLinkSpecSummaries, parseWikilinkTarget } from "../../../note/links/wikilinks";
import { LINK_BINDINGS_PATH } from "../../../note/registry-files";
import type { VaultChange } from "../../index/changes";
import type { DataLayerInternals } from "../internals";
import { LinkBindingDocument, type LinkBindingDraft } from "./link-binding-document";
import { lookupFrom, readLink } from "./wikilink-resolution";

/** Under which name the notes of this vault are known to those with whom it shares. */
export function ownerVaultId(data: DataLayerInternals): string {
  // Stored as `originVaultId` in every target that `resolve` creates. A vault without an identity
  // of its own uses the fixed name.
  return data.getPersonalPluginVaultIdentity() ?? "personal-vault";
}

/** Keeps the bindings of links in step with the notes. */
export class VaultLinkBindings {
  readonly document: LinkBindingDocument;
  private readonly listeners = new Set<(sourceNoteId: string | null) => void>();

  constructor(private readonly data: DataLayerInternals) {
    this.document = new LinkBindingDocument(data);
    // Rebuilding all backlinks is costly, so it happens just when the document reports that its
    // content is new.
    const refresh = async () => {
      if (await this.document.refresh()) await this.changed(null);
    };
    data.phases.onChange((phase) => (phase === "active" ? refresh() : undefined));
    data.index.subscribeVaultFile(LINK_BINDINGS_PATH, () => {
      refresh().catch((error) => console.warn("The bindings of links could not be read", error));
    });
    data.index.onIndexChangeList((changes) => {
      if (!this.document.isPrepared) return;
      this.followIndex(changes).catch((error) => console.warn("New links could not be bound", error));
    });
  }

  onChange(listener: (sourceNoteId: string | null) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** The links of a note, or all, may lead elsewhere. */
  async changed(sourceNoteId: string | null): Promise<void> {
    const { links } = this.data.index;
    // The updates are collected and finished in steps below, so that a large vault doesn't block.
    // Listeners run after that and already see the new backlinks.
    links.beginLinkIndexBulk();
    if (sourceNoteId === null) links.rebuildLinkBacklinks();
    else {
      const titles = [...links.getOutgoingLinkMap(sourceNoteId).values()].map(({ normalized }) => normalized);
      // Several links of a note may normalize to one title, which needs refreshing once.
      for (const title of new Set(titles)) links.refreshLinksForTitle(sourceNoteId, title, null);
    }
    await inSlices(links.endLinkIndexBulkInSteps());
    // Goes over a copy, so a listener may remove itself or add others while it is called.
    for (const listener of [...this.listeners]) listener(sourceNoteId);
  }

  async followBody(
    noteId: string,
    oldBody: string,
    newBody: string,
    options: { readonly bindingRewrites?: readonly LinkBindingRewrite[]; readonly force?: boolean } = {},
  ): Promise<void> {
    const { bindingRewrites = [], force = false } = options;
    // Rewrites or `force` let the work go on before the document is prepared, and even if the set
    // of links is the same. An unchanged body without rewrites is still passed over, whatever
    // `force` says.
    const isAsked = force || bindingRewrites.length > 0;
    if ((oldBody === newBody && bindingRewrites.length === 0) || (!this.document.isPrepared && !isAsked)) return;
    // Where nothing was ever bound, there is nothing to take along.
    if (!this.document.isPrepared && !force && this.document.snapshot().byKey.size === 0) return;
    const before = linksOf(noteId, oldBody);
    const after = linksOf(noteId, newBody);
    // Equal size and no missing key mean the same set of links. Text around them, their order and
    // repeated links don't matter.
    const isSame = before.size === after.size && [...before.keys()].every((key) => after.has(key));
    if (isSame && !isAsked) return;
    const { changed } = await this.document.change((draft) => {
      const updatedAt = new Date(this.data.now()).toISOString();
      // Must come before the loops. If "Plan" is rewritten to "Plan B", the binding moves to the
      // new key here; otherwise the loop would look "Plan B" up by name and might tie it to
      // another note.
      const handled = this.rename(draft, noteId, bindingRewrites, before, after, updatedAt);
      for (const [key, link] of after) {
        // Just links new to this text are looked up. A tombstone doesn't stop this, so a link that
        // was removed and comes back is bound again.
        if (before.has(key) || handled.has(key) || draft.get(key)?.state === "target") continue;
        draft.put(this.resolve(noteId, link, updatedAt));
      }
      for (const [key, link] of before) {
        const state = draft.get(key)?.state;
        // A link that was never bound leaves no trace, and one that already has a tombstone keeps
        // its first time of deletion.
        if (after.has(key) || state === undefined || state === "tombstone") continue;
        draft.put(createTombstoneLinkBinding(noteId, link, { updatedAt, deletedAt: updatedAt }));
      }
    });
    if (changed) await this.changed(noteId);
  }

  /** What the links of a text are tied to; one that leads nowhere isn't among them. */
  bindBody(noteId: string, body: string, known: readonly LinkBinding[]): readonly LinkBinding[] {
    const before = new Map(known.map((binding) => [binding.key, binding]));
    const updatedAt = new Date(this.data.now()).toISOString();
    return [...linksOf(noteId, body)].flatMap(([key, link]) => {
      const binding = before.get(key);
      // A known target holds as it is; everything else, also what was unresolved, is looked up
      // now. The document isn't changed.
      const bound = binding?.state === "target" ? binding : this.resolve(noteId, link, updatedAt);
      return bound.state === "target" ? bound : [];
    });
  }

  /** A rewritten link stays bound to its note. */
  private rename(
    draft: LinkBindingDraft,
    noteId: string,
    rewrites: readonly LinkBindingRewrite[],
    before: ReadonlyMap<string, LinkTargetSpec>,
    after: ReadonlyMap<string, LinkTargetSpec>,
    updatedAt: string,
  ): ReadonlySet<string> {
    const handled = new Set<string>();
    for (const { oldRaw, newRaw } of rewrites) {
      const oldKey = linkBindingKey(noteId, parseWikilinkTarget(oldRaw)).key;
      const link = parseWikilinkTarget(newRaw);
      const { key } = linkBindingKey(noteId, link);
      const binding = draft.get(oldKey);
      // Nothing moves if the key is the same, if the new link isn't in the saved text after all,
      // or if the old one has no live binding to pass on.
      if (key === oldKey || !after.has(key) || !binding || binding.state === "tombstone") continue;
      if (binding.state === "target") draft.put(createTargetLinkBinding(noteId, link, binding.target, { updatedAt }));
      else draft.put(createUnresolvedLinkBinding(noteId, link, { updatedAt }));
      handled.add(key);
      const oldLink = before.get(oldKey) ?? parseWikilinkTarget(oldRaw);
      // The old link may still stand elsewhere in the text, and then its binding has to remain.
      if (!after.has(oldKey))
        draft.put(createTombstoneLinkBinding(noteId, oldLink, { updatedAt, deletedAt: updatedAt }));
    }
    return handled;
  }

  /** What a link of this text means at the moment. */
  resolve(sourceNoteId: string, link: LinkTargetSpec, updatedAt: string): LinkBinding {
    const found = lookupFrom(this.data, sourceNoteId, readLink(this.data, link).target);
    // Just a note with an id can be a target. A file that was found but has none leaves the link
    // unresolved.
    const noteId = this.data.index.getNoteMeta(found ?? "")?.id;
    if (noteId === undefined) return createUnresolvedLinkBinding(sourceNoteId, link, { updatedAt });
    const target = { originVaultId: ownerVaultId(this.data), noteId };
    return createTargetLinkBinding(sourceNoteId, link, target, { updatedAt });
  }

  /**
   * Binds what came into the vault by another road: the links of notes that other programs wrote, and those that have
   * waited for a note of this title.
   */
  private async followIndex(changes: readonly VaultChange[]): Promise<void> {
    const { index } = this.data;
    // The links of changed notes are read from the index below, so they have to be in it first.
    await index.readLinks();
    const sources = new Set<string>();
    for (const { kind, id, meta, changedKeys } of changes) {
      if (kind === "deleted" || !meta) continue;
      sources.add(id);
      // Unless the title changed, no waiting link of another note can find this one anew, so its
      // own links are enough. An update that doesn't say what changed is treated as if the title
      // had.
      if (kind === "updated" && changedKeys && !changedKeys.includes("title")) continue;
      // Links of files without an id are never bound.
      const linking = index.links.linkSourcesForTitle(meta.title);
      for (const source of linking) if (index.getNoteMeta(source)) sources.add(source);
    }
    const waiting = [...sources].flatMap((source) =>
      [...index.links.getOutgoingLinkMap(source).keys()].flatMap((raw) => {
        const link = parseWikilinkTarget(raw);
        const binding = link.target.trim() === "" ? null : this.document.get(linkBindingKey(source, link).key);
        // Bound links are left alone here, even when another note now has the title.
        if (link.target.trim() === "" || binding?.state === "target") return [];
        // Still unresolved with no note of that title: putting it again would write the document
        // at every change without any gain. A link with no binding yet does go in, even if it
        // leads nowhere.
        const isDead =
          binding?.state === "unresolved" && index.lookupNoteIdByTitle(readLink(this.data, link).target) === null;
        return isDead ? [] : [{ source, link }];
      }),
    );
    if (waiting.length === 0) return;
    await this.document.change((draft) => {
      const updatedAt = new Date(this.data.now()).toISOString();
      for (const { source, link } of waiting) draft.put(this.resolve(source, link, updatedAt));
    });
    // Refreshed note by note, so the backlinks of the whole vault needn't be rebuilt for a few new
    // links.
    for (const source of new Set(waiting.map(({ source }) => source))) await this.changed(source);
  }
}

/**
 * Keyed like the document, so repeated links to one target become a single entry, the last one
 * winning. Links without a target name are left out, as there is nothing to bind them to.
 */
function linksOf(noteId: string, body: string): Map<string, LinkTargetSpec> {
  const links = collectLinkSpecSummaries(body).filter(({ spec }) => spec.target.trim() !== "");
  return new Map(links.map(({ spec }) => [linkBindingKey(noteId, spec).key, spec]));
}
