/*
 * Keeps where the links of shared notes lead in two layers: the owner's projection, one vault file
 * for all notes, and the members' choices, a sidecar beside each note. A lookup asks the
 * projection first. The projection is read anew on a workspace reset and when its file changes,
 * while members' choices are read on demand and forgotten on a reset. After a change to either
 * layer the backlinks are rebuilt. The rules for checking sidecars in a shared workspace are put
 * together here as well.
 */
import { isMarkdownPath } from "../../../../shared/fs/paths";
import { asPlainObject, isPlainObject } from "../../../../shared/json/values";
import { inSlices } from "../../../../shared/slices";
import { linkBindingKey } from "../../../note/links/link-bindings";
import type { LinkTargetSpec, ShareLinkBinding } from "../../../note/links/records";
import {
  createShareLinkBinding,
  parseShareLinkBinding,
  readShareLinkBindings,
} from "../../../note/links/share-link-bindings";
import { decodeUtf8 } from "../../../note/text/decode-utf8";
import { classifyVaultPath } from "../../fs/classification";
import { MAX_COLLABORATIVE_LINKS_BYTES } from "../../fs/share-admission";
import { type SidecarScope, validateSidecarBytes, validateSidecarValue } from "../../fs/sidecar-validation";
import type { VaultChange } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { SharedScope } from "../operations/workspace";
import { pathBesideNote, SHARE_LINK_BINDINGS_PATH, SIDECAR_KINDS } from "../vault-files";
import { sameBytes } from "../writing/file-comparison";
import { ifStill, writeOver } from "../writing/replacing";
import { readOrNull } from "../writing/vault-documents";
import { sharedAssetAt } from "./shared-assets";
import { canRead } from "./workspace-policies";
import { abortError } from "./workspace-state";

const MAX_PROJECTION_BYTES = 8 * 1024 * 1024;

type Bindings = ReadonlyMap<string, ShareLinkBinding>;

/** What a shared workspace knows beside its files: where links lead, as its owner and the other members say. */
export class SharedLinks implements SharedScope {
  private projection: Bindings = new Map();
  private reads = 0;
  /** What members linked, by note. */
  private readonly collaborative = new Map<string, Bindings>();

  constructor(private readonly data: DataLayerInternals) {
    // Both events call this without awaiting it, so a failed read is caught here and doesn't
    // become an unhandled rejection. The projection from before stays in use then.
    const reload = () => {
      this.reload().catch((error) => console.warn("The links of the shared folders could not be read", error));
    };
    data.workspace.onReset(() => {
      // Notes that have an entry aren't read again without force, so one left from the workspace
      // before would hide what the new one's file says.
      this.collaborative.clear();
      reload();
    });
    data.index.subscribeVaultFile(SHARE_LINK_BINDINGS_PATH, reload);
  }

  admitsNotePath(path: string): boolean {
    return !isMarkdownPath(path) || classifyVaultPath(path).category === "ordinary-note";
  }

  isVisibleChange({ meta }: VaultChange): boolean {
    return meta !== null && canRead(this.data.workspace.policy, notePath(meta));
  }

  /** The last record of a deleted note comes with the change. */
  rememberedNote(): null {
    return null;
  }

  sidecarProblem(path: string, value: unknown): string | null {
    if (!this.isOpen) return null;
    const result = validateSidecarValue({ ...this.scopeOf(path), path, value });
    return result.ok ? null : result.code;
  }

  /**
   * Gives an id where a binding leads to a note, null where a binding grants no target, and
   * undefined where neither layer knows the link. Null and undefined must stay apart: null is an
   * answer too, which keeps a local note of the same title from being taken for the target.
   */
  resolveSharedLink(sourceNoteId: string, link: LinkTargetSpec): string | null | undefined {
    const { key } = linkBindingKey(sourceNoteId, link);
    const binding = this.projection.get(key) ?? this.collaborative.get(sourceNoteId)?.get(key);
    return binding && (binding.state === "target" ? binding.target.noteId : null);
  }

  async loadCollaborativeNoteLinks(meta: NoteMeta, force = false): Promise<void> {
    if (!this.isOpen || (this.collaborative.has(meta.id) && !force)) return;
    const path = pathBesideNote(notePath(meta), SIDECAR_KINDS.links);
    const assertWorkspace = this.data.workspace.guard();
    const bytes = await readOrNull(this.data.fs, path);
    assertWorkspace();
    // What a stranger wrote there must not keep anybody from reading the note.
    const links = bytes && this.accepts(path, bytes) ? this.readLinks(meta.id, bytes) : null;
    // A missing or refused file leaves an empty map, so that later calls without force don't read
    // it again.
    this.collaborative.set(meta.id, links ?? new Map());
    // After a forced read, earlier choices may be gone although links is null, so the backlinks
    // are rebuilt then too.
    if (links || force) await this.changed();
  }

  async writeCollaborativeNoteLink(sourceNoteId: string, link: LinkTargetSpec, noteId: string): Promise<void> {
    const { data } = this;
    const { originVaultId } = data.workspace.policy;
    const meta = data.getDerivedReadableMetaById(sourceNoteId);
    if (!meta || !originVaultId) throw new Error("Shared note unavailable");
    // Others learn nothing of a private note, not even its id. Here, its title leads to it.
    if (data.getFile(noteId)?.private && !meta.private) return;
    const { key } = linkBindingKey(sourceNoteId, link);
    // resolveSharedLink prefers the owner's binding under the same key, so a choice stored beside
    // it would have no effect.
    if (this.projection.has(key)) throw new Error("This link is controlled by the owner projection");
    const chosen = [sourceNoteId, noteId].filter((id) => data.getDerivedReadableMetaById(id) !== null);
    const binding = createShareLinkBinding(sourceNoteId, link, { originVaultId, noteId }, new Set(chosen));
    if (binding.state !== "target") throw new Error("Link target unavailable");
    await data._lockedWrite(sourceNoteId, async () => {
      // Another member may have chosen for other links meanwhile.
      await this.loadCollaborativeNoteLinks(meta, true);
      // The choice goes into a copy, which replaces the map in memory once the sidecar is written,
      // so a failed write leaves no choice in memory that the file lacks. If the file has gained B
      // beside A, the forced read brings both, and the document holds A, B and the new key.
      const links = new Map(this.collaborative.get(sourceNoteId)).set(key, binding);
      const document = { version: 1, noteId: sourceNoteId, bindings: Object.fromEntries(links) };
      await data._putSidecar(sourceNoteId, SIDECAR_KINDS.links, "links", document, "link-choice");
      this.collaborative.set(sourceNoteId, links);
    });
    await this.changed();
  }

  /**
   * Throws where the policy denies reading the path, and answers with a boolean otherwise. A links
   * sidecar must also fit the note beside it: Ours/Plan.links.json is looked up as Ours/Plan.md.
   * The ending is compared in lower case and cut off by length, so capitals in it don't matter.
   */
  accepts(path: string, bytes: Uint8Array): boolean {
    if (!this.isOpen) return false;
    this.data.workspace.policy.assertCanRead(path, "sidecar");
    if (path.toLowerCase().endsWith(SIDECAR_KINDS.links)) {
      const note = this.data.index.getNoteMetaByPath(path.slice(0, -SIDECAR_KINDS.links.length) + MARKDOWN_ENDING);
      if (!note || !this.readLinks(note.id, bytes)) return false;
    }
    return validateSidecarBytes({ ...this.scopeOf(path), path, bytes }).ok;
  }

  async applyProjection(bytes: Uint8Array): Promise<void> {
    const { data } = this;
    if (!this.isOpen) throw new Error("Shared workspace required");
    if (bytes.length > MAX_PROJECTION_BYTES) throw new Error("Share link projection too large");
    const document = readJson(bytes);
    // One bad entry refuses the whole document. An empty object passes and so clears what the
    // owner said before, and __schema may be absent but must be 1 if it is there.
    const isValid =
      isPlainObject(document) &&
      Object.entries(document).every(([name, value]) =>
        name === "__schema" ? value === 1 : parseShareLinkBinding(name, value) !== null,
      );
    if (!isValid) throw new Error("Invalid share link projection");
    // The context object is compared by identity after the awaits, so that a switch of workspace
    // in between stops the write or the reload.
    const { context } = data.workspace;
    const assertWorkspace = () => {
      if (data.workspace.context !== context) throw abortError("Workspace changed");
    };
    const next = new TextEncoder().encode(JSON.stringify(document));
    const isNews = await data._lockedVaultConfigWrite(SHARE_LINK_BINDINGS_PATH, async () => {
      const before = await readOrNull(data.fs, SHARE_LINK_BINDINGS_PATH);
      assertWorkspace();
      if (before && sameBytes(before, next)) return false;
      await writeOver(data.fs, SHARE_LINK_BINDINGS_PATH, next, before ? await ifStill(before) : {});
      return true;
    });
    assertWorkspace();
    if (!isNews) return;
    // The subscription in the constructor asks for a reload as well. Both reads may overlap, since
    // the one that began last sets the projection.
    data.index.notifyVaultFileChanged(SHARE_LINK_BINDINGS_PATH);
    await this.reload();
  }

  /** Whether somebody else's folders are open. Of a folder that nobody can tell the owner of, all can be read. */
  private get isOpen(): boolean {
    return this.data.workspace.context.kind === "shared-workspace";
  }

  /** Reads what the owner says. Of several at once, the one that began last counts. */
  private async reload(): Promise<void> {
    const { fs } = this.data;
    this.reads += 1;
    const { reads } = this;
    const bytes = this.isOpen ? await readOrNull(fs, SHARE_LINK_BINDINGS_PATH) : null;
    // If read 2 begins while read 1 waits, read 1 finds 1 against 2 here and drops its answer,
    // even if that arrives last.
    if (reads !== this.reads) return;
    const had = this.projection.size > 0;
    this.projection = readShareLinkBindings(asPlainObject(bytes && readJson(bytes)));
    // Going from some bindings to none moves links too, so the rebuild is spared just where there
    // were none before and after.
    if (had || this.projection.size > 0) await this.changed();
  }

  /** Links may lead elsewhere. */
  private async changed(): Promise<void> {
    const { links } = this.data.index;
    links.beginLinkIndexBulk();
    links.rebuildLinkBacklinks();
    await inSlices(links.endLinkIndexBulkInSteps());
  }

  /** Null for a file that isn't this note's, or names another vault. */
  private readLinks(noteId: string, bytes: Uint8Array): Bindings | null {
    if (bytes.length > MAX_COLLABORATIVE_LINKS_BYTES) return null;
    const document = asPlainObject(readJson(bytes));
    const { version, bindings } = document;
    if (version !== 1 || document["noteId"] !== noteId || !isPlainObject(bindings)) return null;
    const { originVaultId } = this.data.workspace.policy;
    const links = new Map<string, ShareLinkBinding>();
    for (const [key, value] of Object.entries(bindings)) {
      const link = parseShareLinkBinding(key, value);
      const isForeign = link?.state === "target" && link.target.originVaultId !== originVaultId;
      // A binding that can't be parsed is null, so its sourceNoteId is undefined and fails the
      // same comparison. One such entry refuses the file as a whole, not just itself.
      if (link?.sourceNoteId !== noteId || isForeign) return null;
      links.set(key, link);
    }
    return links;
  }

  private scopeOf(path: string): SidecarScope {
    const { data } = this;
    const [owner, ...others] = data.index.listInkSidecarOwners(path);
    const has = (noteId: string) => data.getDerivedReadableMetaById(noteId) !== null;
    return {
      accessibleNoteIds: { has },
      isMissingNote: (noteId) => data.index.getNoteMeta(noteId) === null,
      ...(owner !== undefined && others.length === 0 && { expectedOwnerNoteId: owner }),
      // A path passes if it can be read itself, if it leads to a file in a shared folder, or if
      // the index has no such file. That leaves out what the member has elsewhere: Mine/sea.jpg is
      // refused once it is indexed, while Work/Team/sea.png passes for Ours/sea.png.
      isApprovedAssetPath: (asset) =>
        classifyVaultPath(asset).category === "ordinary-asset" &&
        // Only its owner may have the file, or nobody any more.
        (canRead(data.workspace.policy, asset, "asset") ||
          sharedAssetAt(data, asset) !== null ||
          data.index.getAssetMeta(asset) === null),
    };
  }
}

const MARKDOWN_ENDING = ".md";

/**
 * Bytes that aren't valid JSON give null, as does the JSON text null, so callers treat both like a
 * document of the wrong shape.
 */
function readJson(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(decodeUtf8(bytes) ?? "");
  } catch {
    return null;
  }
}
