/*
 * Applies edits to the page, to the positions of drawings, and to links and bookmarks. Each
 * handler looks up and checks what the command names in the working copy, throws if something is
 * missing or malformed, and then writes whole records back with `put`, where null takes a link or
 * bookmark out. Links and bookmarks both refer to strokes by a sorted list of ids, but a new link
 * also takes its strokes away from other links.
 */
import { compareText } from "../../../shared/json/values";
import { INK_LIMITS } from "../../records/ink/constants";
import { InkCommandError } from "../../records/ink/errors";
import { normalizeInkLinkTarget } from "../../records/ink/links";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkBookmark, InkLink, InkLinkTarget, InkTable } from "../../records/ink/types";
import { checkList, type InkCommandContext, type InkCommandHandlers } from "./context";
import { dropStrokes } from "./stroke-commands";

type Kinds =
  | "setPage"
  | "placeFigures"
  | "addLink"
  | "setLinkTarget"
  | "removeLink"
  | "addBookmark"
  | "renameBookmark"
  | "orderBookmarks"
  | "removeBookmark";

/** The commands for the page itself, its drawings, links and bookmarks. */
export const pageCommands: InkCommandHandlers<Kinds> = {
  // The page is stored under the sheet's own id, and a command without a page passes null.
  setPage({ draft }, { page }) {
    draft.put("page", draft.sheet.id, page ?? null);
  },

  // `x` and `y` are places on the page, whatever the drawing is anchored to. A drawing anchored to
  // the sheet stores them directly, any other stores its distance from the target. With a target
  // at (120, 80), a move to (150, 60) stores `dx` 30 and `dy` -20.
  placeFigures(context, { figures }) {
    for (const { id, x, y } of checkList(figures, INK_LIMITS.figures)) {
      const figure = inkRecord(context.draft.sheet.figures, id);
      if (!figure) throw new InkCommandError("Drawing no longer exists");
      if (!Number.isFinite(x) || !Number.isFinite(y)) throw new InkCommandError("Invalid drawing position");
      // From here on `originOf` answers with the new place instead of the one in the old layout.
      context.figureOrigins.set(id, { x, y });
      const { anchor } = figure;
      if (anchor.kind === "sheet") context.draft.put("figures", id, { ...figure, anchor: { kind: "sheet", x, y } });
      else {
        // The target's origin comes from the layout before the command, so moving several drawings
        // at once measures them all against the same page.
        const target = context.beforeLayout.origins.get(anchor.target.id)!;
        const moved = { ...anchor, dx: x - target.x, dy: y - target.y };
        context.draft.put("figures", id, { ...figure, anchor: moved });
      }
    }
  },

  addLink(context, { id, strokeIds, target }) {
    context.fresh(id);
    const selected = sortStrokes(context, strokeIds, "A link needs strokes", "Linked stroke no longer exists");
    const link: InkLink = { id, strokeIds: selected, target: checkTarget(target) };
    // Other links lose these strokes first. The new link is put afterwards, so it isn't among
    // them. All checks have passed by now.
    dropStrokes(context, "links", new Set(selected));
    context.draft.put("links", id, link);
  },

  setLinkTarget(context, { id, target }) {
    context.draft.put("links", id, { ...linkOf(context, id), target: checkTarget(target) });
  },

  removeLink(context, { id }) {
    // The lookup is there for its check: removing a link that is gone throws instead of doing
    // nothing.
    context.draft.put("links", linkOf(context, id).id, null);
  },

  // Unlike `addLink`, this takes no strokes from other records, so bookmarks may share them.
  addBookmark(context, { id, name, orderKey, strokeIds }) {
    context.fresh(id);
    const selected = sortStrokes(context, strokeIds, "A bookmark needs strokes", "Bookmarked stroke no longer exists");
    context.draft.put("bookmarks", id, { id, name: checkName(name), orderKey, strokeIds: selected });
  },

  renameBookmark(context, { id, name }) {
    context.draft.put("bookmarks", id, { ...bookmarkOf(context, id), name: checkName(name) });
  },

  // Bookmarks that aren't named keep their keys.
  orderBookmarks(context, { orderKeys }) {
    if (typeof orderKeys !== "object" || orderKeys === null) throw new InkCommandError("Bookmark order needs keys");
    for (const [id, orderKey] of Object.entries(orderKeys)) {
      context.draft.put("bookmarks", id, { ...bookmarkOf(context, id), orderKey });
    }
  },

  removeBookmark(context, { id }) {
    context.draft.put("bookmarks", bookmarkOf(context, id).id, null);
  },
};

function sortStrokes(
  { draft }: InkCommandContext,
  strokeIds: readonly string[],
  noneMessage: string,
  goneMessage: string,
): readonly string[] {
  // The limit counts ids before duplicates are dropped. `["b", "a", "b"]` becomes `["a", "b"]`, so
  // the order of selection leaves no trace in the record.
  const ids = [...new Set(checkList(strokeIds, INK_LIMITS.strokes))].sort(compareText);
  if (ids.length === 0) throw new InkCommandError(noneMessage);
  if (!ids.every((id) => inkRecord(draft.sheet.strokes, id))) throw new InkCommandError(goneMessage);
  return ids;
}

function checkTarget(value: InkLinkTarget): InkLinkTarget {
  const target = normalizeInkLinkTarget(value);
  if (!target) throw new InkCommandError("This can't be linked to");
  return target;
}

function checkName(value: string): string {
  // Trimming comes first, so outer spaces don't count towards the limit and a name of spaces alone
  // is refused like an empty one.
  const name = typeof value === "string" ? value.trim() : "";
  if (name === "" || name.length > INK_LIMITS.bookmarkNameLength) {
    throw new InkCommandError(`A bookmark needs a name of at most ${INK_LIMITS.bookmarkNameLength} characters`);
  }
  return name;
}

function linkOf({ draft }: InkCommandContext, id: string): InkLink {
  return existing(draft.sheet.links, id, "Link no longer exists");
}

function bookmarkOf({ draft }: InkCommandContext, id: string): InkBookmark {
  return existing(draft.sheet.bookmarks, id, "Bookmark no longer exists");
}

function existing<Item>(table: InkTable<Item> | undefined, id: string, message: string): Item {
  const record = inkRecord(table, id);
  if (!record) throw new InkCommandError(message);
  return record;
}
