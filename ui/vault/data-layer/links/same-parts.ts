import { asPlainObject, isPlainObject } from "../../../../shared/json/values";
import type { WikilinkTarget } from "../../../note/links/records";
import { LINK_MAINTENANCE_ORIGIN } from "../../../note/links/source-rewrites";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { collectAnchorTokens } from "../../../note/structure/anchor-tokens";
import { type HeadingOutlineNode, headingFinder } from "../../../note/text/headings";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "./link-turns";
import { linkMaintenance } from "./link-upkeep";
import { followInMarkdownLinks, listMarkdownHeadingNames } from "./markdown-heading-links";

/** What stands behind the "#" of links to a note, and the ids by which they name those parts from now on. */
type PartNames = ReadonlyMap<string, string>;

/**
 * Before one note goes into another: where both have headings or blocks of one name, all that leads there names them by ids
 * that only one of them has. Otherwise nobody could tell which is meant.
 */
export async function keepPartsApart(data: DataLayerInternals, from: FileKey, to: FileKey): Promise<void> {
  const notes = [from, to].map((key) => data.index.currentKeyOf(key));
  const [source = "", target = ""] = await Promise.all(notes.map(async (key) => (await data._text(key).read()) ?? ""));
  const renamed = await renameSharedBlocks(data, notes[0]!, source, target);
  const named: (readonly [key: FileKey, names: PartNames])[] = [
    [notes[0]!, new Map([...renamed, ...(await nameSharedHeadings(data, notes[0]!, source, target))])],
    [notes[1]!, await nameSharedHeadings(data, notes[1]!, target, source)],
  ];
  for (const [key, names] of named) if (names.size > 0) await followParts(data, key, names);
  if (renamed.size > 0) await followInCanvases(data, data.index.currentKeyOf(notes[0]!), renamed);
}

/** Gives the blocks of a text other ids where another text has those too, as copies of a note do. */
async function renameSharedBlocks(
  data: DataLayerInternals,
  key: FileKey,
  own: string,
  other: string,
): Promise<PartNames> {
  const [ids, taken] = [own, other].map((body) => new Set(anchorsOf(body).keys()));
  const renamed = new Map<string, string>();
  for (const id of ids!) {
    if (!taken!.has(id)) continue;
    let number = 2;
    while (ids!.has(`${id}-${number}`) || taken!.has(`${id}-${number}`)) number += 1;
    renamed.set(id, `${id}-${number}`);
  }
  if (renamed.size === 0) return new Map();
  const rename = (body: string) =>
    [...anchorsOf(body).values()]
      .flat()
      .sort((a, b) => b.from - a.from)
      .reduce((text, { id, token, from, to }) => {
        const next = renamed.get(id);
        return next === undefined ? text : text.slice(0, from) + token.replace(id, next) + text.slice(to);
      }, body);
  await data.applyStructuralBody(key, rename, { source: LINK_MAINTENANCE_ORIGIN });
  return new Map([...renamed].map(([id, next]) => [`^${id}`, next]));
}

function anchorsOf(body: string) {
  let next = 0;
  const lines = body.split("\n");
  const starts = lines.map((line) => {
    const start = next;
    next += line.length + 1;
    return start;
  });
  return collectAnchorTokens(lines, starts);
}

/** Gives ids to the headings to which something leads by a name that another text has, too. */
async function nameSharedHeadings(
  data: DataLayerInternals,
  given: FileKey,
  own: string,
  other: string,
): Promise<PartNames> {
  // A file without an id has one since a block of it was renamed.
  const key = data.index.currentKeyOf(given);
  const [find, findOther] = [headingFinder(own), headingFinder(other)];
  const isShared = ({ text }: HeadingOutlineNode) => findOther(text).length > 0;
  const names = new Map<string, string>();
  const written = new Set([...headingNamesInLinks(data, key), ...(await listMarkdownHeadingNames(data, key))]);
  for (const name of written) {
    const heading = find(name).at(-1);
    if (!heading || !isShared(heading)) continue;
    const { lineStart } = heading;
    names.set(name, await data.ensureBlockAnchor(key, { lineStart, lineEnd: lineStart }));
  }
  return names;
}

function headingNamesInLinks(data: DataLayerInternals, key: FileKey): readonly string[] {
  const { links } = data.index;
  return [...links.getHeadingSources(key), key].flatMap((source) =>
    [...links.getOutgoingLinkMap(source).keys()].flatMap((raw) => {
      const { heading, block } = parseWikilinkTarget(raw);
      return heading && block === undefined ? heading.trim() : [];
    }),
  );
}

async function followParts(data: DataLayerInternals, given: FileKey, names: PartNames): Promise<void> {
  // A file without an id has one since a part of it has.
  const key = data.index.currentKeyOf(given);
  const sessionId = crypto.randomUUID().slice(0, 8);
  const idOf = ({ heading, block }: WikilinkTarget) =>
    names.get(block === undefined ? (heading ?? "").trim() : `^${block.trim()}`) ?? null;
  await inLinkTurn(data, async () => {
    const batch = createIndexChangeBatch();
    try {
      await linkMaintenance(data).rewriteLinksToParts(key, idOf, data._refactorDeps(undefined, batch), { sessionId });
      const fragments = new Map([...names].map(([name, id]) => [name, `^${id}`]));
      await followInMarkdownLinks(data, { noteId: key, names: fragments, sessionId }, batch);
    } finally {
      data.history.endHistorySession(sessionId);
      await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
    }
  });
}

/** The cards of canvases that show one block. */
async function followInCanvases(data: DataLayerInternals, noteId: string, names: PartNames): Promise<void> {
  const { index } = data._referenceSources();
  for (const path of [...index.dependingOnNote(noteId)]) {
    const source = index.get(path)?.source;
    if (source?.format !== "canvas" || source.noteId === undefined) continue;
    const revise = (stored: unknown) => {
      const { nodes } = asPlainObject(stored);
      if (!Array.isArray(nodes)) return stored;
      return { ...asPlainObject(stored), nodes: nodes.map((node: unknown) => withBlockNames(node, noteId, names)) };
    };
    await data.reviseCanvas(source.noteId, revise, { source: LINK_MAINTENANCE_ORIGIN }).catch((error: unknown) => {
      console.warn("The cards of a canvas could not follow the blocks of a note", path, error);
      data.deps.onLinksLeftBehind?.(path);
    });
  }
}

function withBlockNames(node: unknown, noteId: string, names: PartNames): unknown {
  const props = asPlainObject(asPlainObject(node)["props"]);
  const target = asPlainObject(props["target"]);
  const blockId = names.get(`^${target["blockId"]}`);
  if (!isPlainObject(node) || target["id"] !== noteId || blockId === undefined) return node;
  return { ...node, props: { ...props, target: { ...target, blockId } } };
}
