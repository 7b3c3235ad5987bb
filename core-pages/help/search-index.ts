/*
 * Flattens the help guide into typeahead entries that can be searched together. Each chapter gives
 * one entry for itself and one for each of its headings, which parseGuideHtml reads from the
 * chapter's HTML. The chapter whose id is SHORTCUTS_ID is then extended with the shortcut groups
 * and their rows. An entry carries its chapter's id and an anchor, which together say where a hit
 * leads.
 */
import { collapseWhitespace, makeTypeaheadEntry, type TypeaheadEntry } from "../../ui/kit/typeahead";
import { type GuideSection, SHORTCUTS_ID } from "./guide";

export interface ShortcutGroup {
  readonly title: string;
  readonly shortcuts: readonly (readonly [keys: string, description: string])[];
}

export type HelpSearchEntry = TypeaheadEntry<{
  readonly kind: "section" | "heading" | "shortcut";
  readonly label: string;
  readonly desc?: string;
  readonly keywords?: string;
  readonly path: readonly string[];
  readonly sectionId: string;
  /** The place in the chapter: "h:" and a heading's number, or "s:" and a shortcut's group and row. */
  readonly anchor: string | null;
}>;

/** A chapter's text before its first heading, and that below each. */
export function parseGuideHtml(html: string): {
  readonly intro: string;
  readonly headings: readonly { readonly title: string; readonly text: string }[];
} {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  let intro = "";
  const headings: { title: string; text: string }[] = [];
  // Only direct children of the body are visited, so an h4 nested in another element counts as
  // plain text. Whatever follows a heading belongs to it until the next one starts.
  for (const node of body.childNodes) {
    const text = node.textContent ?? "";
    const last = headings.at(-1);
    if (node.nodeName === "H4") headings.push({ title: text, text: "" });
    else if (last) last.text += ` ${text}`;
    else intro += ` ${text}`;
  }
  return {
    intro: collapseWhitespace(intro),
    headings: headings.map(({ title, text }) => ({ title, text: collapseWhitespace(text) })),
  };
}

export function buildHelpSearchIndex(
  sections: readonly GuideSection[],
  groups: readonly ShortcutGroup[],
): readonly HelpSearchEntry[] {
  return sections.flatMap(({ id: sectionId, title, html }) => {
    const { intro, headings } = parseGuideHtml(html);
    const found: HelpSearchEntry[] = [
      makeTypeaheadEntry({ kind: "section" as const, label: title, desc: intro, path: [], sectionId, anchor: null }),
      ...headings.map((heading, index) =>
        makeTypeaheadEntry({
          kind: "heading" as const,
          label: heading.title,
          desc: heading.text,
          path: [title],
          sectionId,
          anchor: `h:${index}`,
        }),
      ),
    ];
    // The groups are passed in apart from the chapter's HTML, so other chapters end here.
    if (sectionId !== SHORTCUTS_ID) return found;
    // The reduction starts from found and pushes into it, so the chapter and its own headings stay
    // ahead of the groups.
    return groups.reduce<HelpSearchEntry[]>((entries, group, index) => {
      // Keys and descriptions both become searchable under the group: the pairs ["A", "open"] and
      // ["B", "close"] give "A open B close".
      const desc = group.shortcuts.flat().join(" ");
      const at = { path: [title], sectionId };
      entries.push(
        makeTypeaheadEntry({ ...at, kind: "heading" as const, label: group.title, desc, anchor: `h:${index}` }),
        ...group.shortcuts.map(([keys, label], row) =>
          makeTypeaheadEntry({
            kind: "shortcut" as const,
            label,
            keywords: keys,
            path: [title, group.title],
            sectionId,
            anchor: `s:${index}:${row}`,
          }),
        ),
      );
      return entries;
    }, found);
  });
}
