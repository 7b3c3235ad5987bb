/*
 * Serves the note methods that plug-ins call, working on the vault through its data layer.
 * Arguments are checked first, then what would be written is put to the picture rule, and then the
 * vault does the work. Property and tag changes share changeAll, while renaming, moving and
 * trashing share relocate. Those two paths report a failure in the vault as a result with a
 * status, whereas bad arguments reject the call, as do failures in creating a note or editing its
 * text.
 */
import { asTitle } from "../../../shared/fs/note-title";
import { joinPath, utf8Length, validateVaultRelativePath } from "../../../shared/fs/paths";
import { changedTags, type TagChange } from "../../editor/pane/note-tags";
import type { NoteFrontmatter } from "../../note/text/records";
import { isPluginErrorCode, PLUGIN_ERRORS } from "../../records/plugin-api/error-codes";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { PluginNoteDto, PluginPropertyMutationResult } from "../../records/plugin-api/method-values";
import { isDisplayTitle } from "../../records/plugin-api/text-rules";
import { bodyRevisionOf, propertiesRevisionOf } from "../../vault/data-layer/notes/revisions";
import type {
  PluginNoteSnapshot,
  PluginPropertyChange,
  PluginPropertyOutcome,
} from "../../vault/data-layer/operations/plugins";
import { classifyVaultPath } from "../../vault/fs/classification";
import { PluginHostError } from "../contracts/errors";
import { pluginError, toPluginError } from "./errors";
import { notePropertiesDto } from "./note-records";
import { PictureRule } from "./picture-rule";
import { readPropertyChanges } from "./property-changes";
import { mutationOrigin, type PluginService, type ServiceContext } from "./service-context";
import type { NoteWords } from "./web-pictures";

/** Notes for plug-ins: read whole, and changed as everybody changes them. Private ones don't exist here. */
export const notesService: PluginService = (context) => {
  const { vault } = context;
  const originOf = (operation: string) => mutationOrigin(context, operation);
  const pictures = new PictureRule(context);
  const change = async (operation: string, wanted: PluginPropertyChange) => {
    const [result] = await changeAll(operation, [wanted]);
    return result!;
  };
  const changeAll = async (operation: string, wanted: readonly PluginPropertyChange[]) => {
    // Prepared before the vault is entered, because the check itself must run synchronously inside
    // the changes callback below.
    const check = await pictures.prepare();
    const checked = wanted.map((each): PluginPropertyChange => {
      // The data layer calls this with the stored header, so the picture rule compares the new
      // fields with what the note really holds at that moment. A throw from here concerns one note
      // and comes back as that note's outcome.
      const changes = (header: NoteFrontmatter) => {
        const fields = each.changes(header);
        check.short({ header: fields }, { header });
        return fields;
      };
      return { ...each, changes };
    });
    const outcomes = await vault.run((data) => data.updatePluginPropertiesBatch(checked, originOf(operation)));
    // Outcomes carry no id of their own and are paired with the requests by position, so the order
    // must stay the same.
    return outcomes.map((outcome, index) => resultOf(wanted[index]!.id, outcome));
  };
  return {
    async "notes.get"(id) {
      const snapshot = await vault.run((data) => data.getPluginNoteSnapshot(id));
      if (snapshot) await pictures.learn({ body: snapshot.body, header: snapshot.frontmatter });
      // A note that can't be read gives the empty snapshot back instead of an error.
      return snapshot && noteDto(snapshot);
    },
    async "notes.create"({ title, subdir = "", body = "", properties = {} }) {
      const wanted = requireTitle(title);
      const folder = requireFolder(subdir);
      // Measured in UTF-8 bytes, not characters: an "é" counts as two.
      if (utf8Length(body) > PLUGIN_LIMITS.noteBodyBytes) {
        throw pluginError("size-limit", "The note body exceeds the plugin note-body limit.");
      }
      // A title among the properties is dropped, so the separate title argument decides. The type
      // is taken out too, as create receives it on its own.
      const { title: _title, type = "note", ...rest } = properties;
      if (typeof type !== "string") throw pluginError("invalid-input", "The note properties are invalid.");
      const fields = { ...readPropertyChanges(rest), title: wanted };
      const check = await pictures.prepare();
      // The title is tested as well as the text, since another note could embed this one by name.
      check.short(embedOf(wanted));
      await check.text({ body, header: fields });
      return vault.run(async (data) => {
        const id = await data.create(type, fields, body, folder, originOf("create"));
        const snapshot = await data.getPluginNoteSnapshot(id);
        if (snapshot) return noteDto(snapshot);
        throw pluginError("internal", "The created note could not be admitted to the plugin scope.");
      });
    },
    async "notes.applyTextEdits"(id, { expectedBodyRevision, edits }) {
      const check = await pictures.prepare();
      // Runs on the text that the edits result in, next to the text before them. An edit that
      // looks harmless alone can complete a picture together with its surroundings.
      const accept = (next: string, before: string) => check.text({ body: next }, { body: before });
      const options = { expectedBodyRevision, accept, origin: originOf("apply-text-edits") };
      try {
        return { id, ...(await vault.run((data) => data.applyPluginTextEdits(id, edits, options))) };
      } catch (error) {
        // What is wrong with the edits is for their author to know.
        if (error instanceof TypeError) throw pluginError("invalid-input", error.message);
        if (error instanceof RangeError) throw pluginError("size-limit", error.message);
        throw error;
      }
    },
    async "notes.updateProperties"(id, { changes, expectedPropertiesRevision }) {
      const fields = readPropertyChanges(changes);
      return change("update-properties", { id, expectedPropertiesRevision, changes: () => fields });
    },
    async "notes.updatePropertiesBatch"(operations, { operation }) {
      // Three operations on two notes give a set of two, which is fewer than three, and the whole
      // batch is refused.
      if (new Set(operations.map(({ id }) => id)).size < operations.length) {
        throw pluginError("invalid-input", "Property batch note IDs must be unique.");
      }
      // Every operation's changes are read before the vault is touched, so one malformed entry
      // rejects the batch with nothing written.
      const changes = operations.map((each): PluginPropertyChange => {
        const fields = readPropertyChanges(each.changes);
        return { id: each.id, expectedPropertiesRevision: each.expectedPropertiesRevision, changes: () => fields };
      });
      return changeAll(operation, changes);
    },
    async "notes.addTag"(id, tag) {
      const wanted = requireTag(tag);
      return change("add-tag", { id, changes: tagChanges({ added: [wanted], removed: [] }) });
    },
    async "notes.removeTag"(id, tag) {
      // Trimmed but not put through requireTag, so a stored tag that breaks the rule for new ones
      // can still be named.
      return change("remove-tag", { id, changes: tagChanges({ added: [], removed: [tag.trim()] }) });
    },
    async "notes.rename"(id, title) {
      const wanted = requireTitle(title);
      (await pictures.prepare()).short(embedOf(wanted));
      // Here and in the move below, null stands for a note that already has the wanted title or
      // folder, and the vault is left alone.
      return relocate(context, id, (data, meta) => (meta.title === wanted ? null : data.rename(meta.id, wanted)));
    },
    async "notes.move"(id, folder) {
      const target = requireFolder(folder);
      return relocate(context, id, (data, meta) => (meta.subdir === target ? null : data.moveFile(meta.id, target)));
    },
    async "notes.trash"(id) {
      return relocate(context, id, (data, meta) => data.delete_(meta.id, originOf("trash")));
    },
  };
};

function noteDto({ meta, frontmatter, body, updatedAt }: PluginNoteSnapshot): PluginNoteDto {
  return { ...notePropertiesDto(meta, { frontmatter, updatedAt }), body, bodyRevision: bodyRevisionOf(body) };
}

/** How other notes may show the note of a title: the name of a picture would become one. */
function embedOf(title: string): NoteWords {
  return { body: `![[${title}]]` };
}

type Data = Parameters<Parameters<ServiceContext["vault"]["run"]>[0]>[0];
type Meta = NonNullable<ReturnType<Data["readablePluginNoteMeta"]>>;

/** Runs what gives a note another place. Null means that it is there already. */
async function relocate(
  { vault }: ServiceContext,
  id: string,
  work: (data: Data, meta: Meta) => Promise<void> | null,
): Promise<PluginPropertyMutationResult> {
  return vault.run(async (data) => {
    const meta = data.readablePluginNoteMeta(id);
    if (!meta) return resultOf(id, { status: "failed", reason: pluginError("not-found", NOT_FOUND) });
    try {
      // Called inside the try block, so that a synchronous throw also becomes a failed result.
      const working = work(data, meta);
      await working;
      // Read again, because the work may have changed the revision or taken the note out of sight,
      // as trashing does. The revision is then left out.
      const after = data.readablePluginNoteMeta(id);
      const propertiesRevision = after ? propertiesRevisionOf(after) : undefined;
      // Tests whether there was a promise at all, not what it resolved to.
      return { id, status: working ? "updated" : "unchanged", ...(propertiesRevision && { propertiesRevision }) };
    } catch (reason) {
      return resultOf(id, { status: "failed", reason });
    }
  });
}

const NOT_FOUND = "The requested note was not found.";

function resultOf(id: string, outcome: PluginPropertyOutcome): PluginPropertyMutationResult {
  if (outcome.status !== "failed") return { id, ...outcome };
  const failure = toPluginError(outcome.reason);
  // A code that the plug-in contract doesn't list is reported as internal, which also keeps the
  // lookup of retryable from missing.
  const code = failure instanceof PluginHostError && isPluginErrorCode(failure.code) ? failure.code : "internal";
  const { retryable } = PLUGIN_ERRORS[code];
  // The ending of the code decides: "picture-denied" gives denied, "not-found" gives failed.
  const status = code.endsWith("-denied") ? "denied" : "failed";
  return { id, status, error: { code, message: failure.message, retryable } };
}

function tagChanges(change: TagChange): PluginPropertyChange["changes"] {
  // Worked out from the stored tags when the change is applied, not when it was asked for. No
  // difference gives an empty change.
  return ({ tags: stored }) => {
    const tags = changedTags(stored, change);
    return tags ? { tags } : {};
  };
}

function requireTag(tag: string): string {
  // One leading hash is taken off, so " #book " becomes "book", while "two words" is refused for
  // its space.
  const name = tag.trim().replace(/^#/, "");
  if (isDisplayTitle(name) && !/\s/.test(name)) return name;
  throw pluginError("invalid-input", "A tag is one word.");
}

function requireTitle(title: string): string {
  const wanted = asTitle(title);
  if (isDisplayTitle(wanted)) return wanted;
  throw pluginError("invalid-input", "The note title is invalid.");
}

/** Any folder in which people keep notes, and none of the application's own. */
function requireFolder(folder: string): string {
  // The folder is judged by where a note in it would lie: "Projects" is classified as the path of
  // a Note.md inside it. The empty string means the top of the vault and skips the path check.
  const path = joinPath(folder, "Note.md");
  const isFolder = folder === "" || validateVaultRelativePath(folder) !== null;
  if (isFolder && classifyVaultPath(path).category === "ordinary-note") return folder;
  throw pluginError("invalid-input", "The note folder is invalid.");
}
