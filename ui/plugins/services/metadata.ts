/*
 * Answers plug-ins' questions about notes from the vault's index data, and tells them when notes
 * change. Backlinks and property lookups come in pages: readPage takes the request with its cursor
 * and hands the place to go on from to a callback, which fills a PageRows inside vault.run and
 * gives back the page with the next place, or null at the end. Changes go another way: events are
 * collected for a turn, merged and cut into messages that keep to the size limit. The messages for
 * a single change are kept and shared among subscribers.
 */
import { nextTurn } from "../../../shared/fs/next-turn";
import { utf8Length } from "../../../shared/fs/paths";
import { Slices } from "../../../shared/slices";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type {
  PluginBacklinkPage,
  PluginNotePropertiesDto,
  PluginPropertyValueLookupPage,
  PluginPropertyValueLookupRequest,
} from "../../records/plugin-api/method-values";
import { notePath } from "../../vault/index/path-rules";
import { type NoteChange, visibleNoteChanges } from "./note-changes";
import { notePropertiesDto } from "./note-records";
import { PageRows, pageSize, readPage } from "./pages";
import type { PluginService, ServiceContext } from "./service-context";

/** What is known of notes without reading them: their properties, titles and links. */
export const metadataService: PluginService = (context) => {
  const { vault } = context;
  return {
    "metadata.get": (id) =>
      vault.run((data) => {
        const meta = data.readablePluginNoteMeta(id);
        return meta && notePropertiesDto(meta);
      }),
    "metadata.resolveTitle": (title) =>
      vault.run((data) => data.listReadablePluginNotes(title).map((meta) => notePropertiesDto(meta))),
    "metadata.getBacklinks": (id, options) => readBacklinks(context, id, null, options),
    "metadata.getBlockBacklinks": (id, blockId, options) => readBacklinks(context, id, blockId, options),
    "metadata.findByPropertyValues": (request) => findByPropertyValues(context, request),
    "metadata.subscribe": (listener) => ({ dispose: watchNotes(context, listener) }),
  };
};

/**
 * Serves backlinks to a note, where blockId is null, and to one of its blocks.
 */
function readBacklinks(
  context: ServiceContext,
  id: string,
  blockId: string | null,
  { limit, cursor }: { readonly limit?: number; readonly cursor?: string | null } = {},
): Promise<PluginBacklinkPage> {
  const size = pageSize(limit, PLUGIN_LIMITS.backlinkPageDefaultItems, PLUGIN_LIMITS.backlinkPageMaxItems);
  // Both kinds of backlinks go by one operation name, and blockId among the parameters tells them
  // apart. The size is the resolved one, so leaving out the limit and passing the default make the
  // same request.
  const request = { operation: "metadata.getBacklinks", parameters: [id, blockId, size], cursor, first: 0 };
  return readPage(context, request, async (offset) => {
    const rows = new PageRows<PluginBacklinkPage["rows"][number]>(size);
    const { nextOffset, exhausted } = await context.vault.run((data) =>
      data.visitReadablePluginBacklinks(id, blockId, { offset, limit: size }, ({ source, occurrence }) =>
        rows.add({
          sourceId: source.id,
          sourceTitle: source.title,
          sourcePath: notePath(source),
          blockId,
          snippet: occurrence?.lineText ?? "",
        }),
      ),
    );
    // The next place is the offset that the visit reports, not one counted from the rows.
    return { page: { rows: rows.items }, next: exhausted ? null : nextOffset };
  });
}

/** Where a page ended: among the notes of one of the values. */
interface ValuePlace {
  readonly index: number;
  readonly offset: number;
}

function findByPropertyValues(
  context: ServiceContext,
  { property, values, limit, cursor, signal }: PluginPropertyValueLookupRequest,
): Promise<PluginPropertyValueLookupPage> {
  const size = pageSize(limit, PLUGIN_LIMITS.propertyLookupPageDefaultItems, PLUGIN_LIMITS.propertyLookupPageMaxItems);
  const first: ValuePlace = { index: 0, offset: 0 };
  const request = { operation: "metadata.findByPropertyValues", parameters: [property, values, size], cursor, first };
  return readPage(context, request, (start) =>
    context.vault.run((data) => {
      // One PageRows serves all values, so the size limits the whole page and not each value. With
      // room for three, a value with two matches is followed by just one match of the next.
      const found = new PageRows<PluginNotePropertiesDto>(size);
      const rows: { readonly value: string | number | boolean; readonly matches: PluginNotePropertiesDto[] }[] = [];
      const missingValues: (string | number | boolean)[] = [];
      for (const [index, value] of values.entries()) {
        // For a place of index 2 and offset 5, the first two values are skipped, the third goes on
        // at 5 and those after it start at 0.
        if (index < start.index) continue;
        signal?.throwIfAborted();
        const offset = index === start.index ? start.offset : 0;
        const matches: PluginNotePropertiesDto[] = [];
        const { nextOffset, exhausted } = data.visitReadablePluginMatches(property, value, offset, (meta) => {
          const match = notePropertiesDto(meta);
          // A match that finds no room is left out of the row too, and the visit is told so by the
          // false that is returned.
          const isIn = found.add(match);
          if (isIn) matches.push(match);
          return isIn;
        });
        // A value is missing only if its notes were searched from the start to the end without a
        // match. If the search began at a later offset, an earlier page has dealt with the value.
        if (matches.length > 0) rows.push({ value, matches });
        else if (exhausted && offset === 0) missingValues.push(value);
        if (!exhausted) return { page: { rows, missingValues }, next: { index, offset: nextOffset } };
      }
      return { page: { rows, missingValues }, next: null };
    }),
  );
}

/** Tells of changed notes once for all that changed in a row. Of those that plug-ins can't see, only that one has gone. */
function watchNotes({ vault }: ServiceContext, listener: (ids: readonly string[]) => void): () => void {
  // What has changed since the last flush, one list for each event.
  const changes: (readonly NoteChange[])[] = [];
  let isOver = false;
  const flush = async () => {
    await nextTurn();
    // Many plug-ins may hear of many notes in this turn.
    const slices = new Slices();
    while (slices.due()) await slices.rest();
    // Asked after the waiting, as the subscription may have ended meanwhile.
    if (isOver) return;
    for (const part of messagesOf(changes.splice(0))) listener(part);
  };
  const stop = vault.listen((data) =>
    data.onVaultChange((event) => {
      const visible = visibleNoteChanges(data, event);
      // push gives the new length, so only the first list after a flush starts another one. Later
      // events join it until splice empties the array.
      if (visible.length > 0 && changes.push(visible) === 1) void flush();
    }),
  );
  return () => {
    isOver = true;
    stop();
  };
}

/**
 * Found by the identity of the list, not by its content. The keys are held weakly, so messages can
 * go once nothing else holds their list.
 */
const known = new WeakMap<readonly NoteChange[], readonly (readonly string[])[]>();

/** The ids of changed notes, in messages. What all hear of a single change is made once. */
function messagesOf(changes: readonly (readonly NoteChange[])[]): readonly (readonly string[])[] {
  const [first] = changes;
  const only = changes.length === 1 ? first : undefined;
  const made = only && known.get(only);
  if (made) return made;
  // A note that changed several times is named once.
  const ids = new Set(changes.flatMap((some) => some.map(({ id }) => id)));
  // By code units, as no comparing function does it so fast.
  const messages = [...inMessages([...ids].sort())];
  if (only) known.set(only, messages);
  return messages;
}

/** Lists of ids that each fit a message. */
function* inMessages(ids: readonly string[]): Generator<readonly string[]> {
  let part: string[] = [];
  // Two bytes for the brackets, then for each id its JSON text and a comma. The last id has no
  // comma, so the count is one too high: "a" and "b" count as 10 bytes but take 9.
  let bytes = 2;
  for (const id of ids) {
    const size = utf8Length(JSON.stringify(id)) + 1;
    if (bytes + size > PLUGIN_LIMITS.serializedMessageBytes) {
      yield Object.freeze(part);
      // Needs a new array, as the last one is frozen and handed out. Freezing keeps a listener
      // from altering messages that others share.
      part = [];
      bytes = 2;
    }
    part.push(id);
    bytes += size;
  }
  if (part.length > 0) yield Object.freeze(part);
}
