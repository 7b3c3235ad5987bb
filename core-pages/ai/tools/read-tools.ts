/*
 * Lets the assistant find and read what the vault holds, from search results and single notes to
 * folders and canvases, without writing to the vault. Reading a note or a canvas also records its
 * content in the context's lastRead, if there is one. That record links reading to writing:
 * planNoteUpdate takes the recorded text as the base when it carries the model's new text over to
 * what the note holds by then.
 */
import type { AssistantData, AssistantTool, NoteLines } from "../../../ui/ai/assistant/contracts";
import { getSearchDateContext } from "../../../ui/search/dates/context";
import type { SearchReply } from "../../../ui/search/engine/options";
import type { SearchResultRow } from "../../../ui/search/result";
import { isTemplate } from "../../../ui/vault/index/templates";
import { buildToolSearchQuery } from "../context/narrow-query";
import { spokenType } from "../context/type-names";
import { notesQuotedBy, readableCanvas } from "./canvas-reading";
import { optionalText, requireNote, textInput } from "./input";

/**
 * Both the page size of a search and the number that its description tells the model, so the two
 * can't drift apart.
 */
const FOUND_AT_ONCE = 50;

/** Why a query can't be run, for the model. */
export function describeSearchError({ error, parsed }: SearchReply): string {
  // The diagnostics of the error come first; those of the parsed query are used only when the
  // error has none to offer.
  const diagnostics = error?.diagnostics ?? parsed?.diagnostics ?? [];
  // The first real error wins over warnings listed before it. Without one, the first diagnostic
  // serves, and after that the error's code or a fixed text.
  const worst = diagnostics.find(({ severity }) => severity === "error") ?? diagnostics[0];
  return worst?.message || error?.code || "invalid query";
}

const searchNotes: AssistantTool = {
  name: "search_notes",
  description:
    "Finds notes of the vault. Gives a line for each, with its id, which the other tools want. Plain words are looked " +
    "for in titles and texts. Fields narrow the search: type:task, tag:garden, path:Work/Archive, status:todo, " +
    'due:<=today, title:"Shopping list", has:due. They combine with AND, OR, NOT and parentheses; sort:modified puts the ' +
    "newest first.",
  input_schema: {
    type: "object",
    properties: {
      query: { type: "string", description: "What to look for. Empty for all notes." },
      offset: {
        type: "number",
        description: `How many results to pass over, to see more than the first ${FOUND_AT_ONCE}.`,
      },
    },
    required: ["query"],
  },
  async execute(input, { data, signal }) {
    const query = buildToolSearchQuery({ query: optionalText(input, "query") });
    // Text that isn't a number and negative values become 0, and 2.9 becomes 2, so the search gets
    // a whole offset from 0 up.
    const offset = Math.max(0, Math.floor(Number(input["offset"]) || 0));
    const reply = await data.search(query, {
      limit: FOUND_AT_ONCE,
      offset,
      includeAssets: false,
      dateContext: getSearchDateContext(),
      ...(signal && { signal }),
    });
    if (reply.error) throw new Error(`Invalid search query: ${describeSearchError(reply)}`);
    const { results, total } = reply;
    // An empty page past the start means that the results ran out, not that the query found
    // nothing.
    if (results.length === 0) return offset > 0 ? "No further results." : "Nothing was found.";
    // The count of results seen so far, which is also the next offset. With offset 50, 50 results
    // and 120 in total, the line says "51 to 100" and offers offset 100.
    const last = offset + results.length;
    const rest = total > last ? ` Use offset ${last} for more.` : "";
    return [`${total} found, ${offset + 1} to ${last}:${rest}`, ...results.map(describeRow)];
  },
};

function describeRow(row: SearchResultRow): NoteLines {
  // Facts that a row lacks are false or empty and are filtered out before joining.
  const facts = [
    spokenType(row),
    isTemplate(row) && "a template",
    row.subdir && `in ${row.subdir}`,
    row.status && `status ${row.status}`,
    row.due && `due ${row.due}`,
    row.date && `date ${row.date}`,
    row.tags.length > 0 && `tags ${row.tags.join(", ")}`,
  ].filter(Boolean);
  // Takes the highlighting tags out of the snippet and folds its whitespace, so that each result
  // stays on one line.
  const excerpt = row.snippet
    .replace(/<\/?mark>/g, "")
    .replace(/\s+/g, " ")
    .trim();
  const text = `- ${row.title} (id: ${row.id}; ${facts.join("; ")})${excerpt ? `: ${excerpt}` : ""}`;
  return { ids: [row.id], text };
}

/** What a tool tells is sent again with each question. With more than this, no model could answer any of them. */
const MAX_NOTE_CHARACTERS = 500_000;

const readNote: AssistantTool = {
  name: "read_note",
  description: "Reads one note: its properties and its whole text.",
  input_schema: {
    type: "object",
    properties: { id: { type: "string", description: 'The note\'s id, from "search_notes" or "resolve_title".' } },
    required: ["id"],
  },
  async execute(input, context) {
    const id = textInput(input, "id");
    const note = await requireNote(context, id);
    // Refused before the text is recorded, so a note that was too long to show doesn't pass for
    // one that was read.
    if (note.content.length > MAX_NOTE_CHARACTERS) {
      throw new Error('This note is too long to be read here. "search_notes" finds words in it. Tell the user.');
    }
    // Keeps the very text that the model is given. Without it, a later update couldn't tell the
    // model's changes from what was typed in the meantime.
    context.lastRead?.bodies.set(id, note.content);
    const { content, title, type, subdir, frontmatter } = note;
    // Title and type already stand in the head, and the caller gave the id. The other values are
    // written as JSON, which keeps lists and quotes readable on one line.
    const properties = Object.entries(frontmatter)
      .filter(([name]) => !["id", "title", "type"].includes(name))
      .map(([name, value]) => `${name}: ${JSON.stringify(value)}`);
    const head = [`title: ${title ?? ""}`, `type: ${type}`, `folder: ${subdir || "(vault root)"}`, ...properties];
    return [{ ids: [id], text: [...head, "", "Text:", content].join("\n") }];
  },
};

const resolveTitle: AssistantTool = {
  name: "resolve_title",
  description: "Gives the id of the note with a title. Where several have it, all are listed with their folders.",
  input_schema: {
    type: "object",
    properties: { title: { type: "string", description: "The exact title." } },
    required: ["title"],
  },
  async execute(input, { data }) {
    const title = textInput(input, "title");
    // Compares exactly, case included. Several matches are all returned, because choosing one for
    // the model could lead it to change the wrong note.
    const same = data.listFiles().filter((meta) => meta.title === title);
    if (same.length > 1) {
      const lines = same.map(({ id, subdir }) => ({ ids: [id], text: `- ${id} (in ${subdir || "the vault root"})` }));
      return [`${same.length} notes have this title:`, ...lines];
    }
    // A single match gives its id. With none, resolveTitle has a try before the answer says that
    // there is no such note.
    return same[0]?.id ?? data.resolveTitle(title) ?? `No note has the title "${title}".`;
  },
};

const listFolders: AssistantTool = {
  name: "list_folders",
  description: "Lists the vault's folders.",
  input_schema: { type: "object", properties: {}, required: [] },
  execute: (_, { data }) => listFolderPaths(data),
};

/**
 * Walks the tree with a stack of its own, starting from the root's children, so the root isn't
 * listed. The order of the walk doesn't matter, as the paths are sorted at the end.
 */
async function listFolderPaths(data: AssistantData): Promise<string> {
  const paths: string[] = [];
  const open = [...(await data.listFolderTree()).children];
  for (let folder = open.pop(); folder; folder = open.pop()) {
    // A folder without a path isn't listed, but its children are still visited.
    if (folder.path) paths.push(folder.path);
    open.push(...folder.children);
  }
  if (paths.length === 0) return "No subfolders — the vault has only its root.";
  return paths
    .sort()
    .map((path) => `- ${path}`)
    .join("\n");
}

const getCanvas: AssistantTool = {
  name: "get_canvas",
  description:
    'Reads the canvas that belongs to a note, as JSON. Nodes marked "kept" can\'t be changed here: "update_canvas" leaves ' +
    "them as they are.",
  input_schema: {
    type: "object",
    properties: { id: { type: "string", description: "The id of the note with the canvas." } },
    required: ["id"],
  },
  async execute(input, context) {
    const id = textInput(input, "id");
    // Called for its check alone; the note itself isn't used.
    await requireNote(context, id);
    const canvas = await context.data.getCanvas(id);
    // Recorded before the test for null, so a note without a canvas is remembered as having none.
    context.lastRead?.canvases.set(id, canvas);
    if (canvas === null) return "This note has no canvas yet.";
    const readable = readableCanvas(canvas, context.data);
    // The ids cover the canvas's own note and those that notesQuotedBy finds in its nodes.
    return [{ ids: [id, ...notesQuotedBy(readable.nodes)], text: JSON.stringify(readable) }];
  },
};

export const READ_TOOLS: readonly AssistantTool[] = [searchNotes, readNote, resolveTitle, listFolders, getCanvas];
