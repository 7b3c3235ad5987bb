/*
 * Draws the help page: a search field, a list and a menu of chapters, and the chapter that is
 * open. `mount` keeps that chapter in `current`, and the ways to another one all end in `show`,
 * which draws list, text and foot anew from it. Links and buttons go through `goTo`, which adds a
 * step to the navigation first; the menu, the search and navigation from outside call `show`
 * directly. The shortcut registry supplies the keys, and a change in it draws the open chapter
 * again. Search results find their place through anchors that `show` and `renderShortcutGuide` set
 * on the elements.
 */
import { EDITOR_KEYS } from "../../ui/editor/kit/editor-keys";
import { buildElement } from "../../ui/kit/build-element";
import { createIcon } from "../../ui/kit/icons";
import { joinTabStops } from "../../ui/kit/joined-stops";
import { createTypeahead, flashScrollTarget } from "../../ui/kit/typeahead";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import { hasPage } from "../../ui/records/workspace/workspace-state";
import { shellCommands } from "../../ui/shell/commands";
import { formatCombo } from "../../ui/shell/shortcuts/combos";
import type { ShortcutRegistry } from "../../ui/shell/shortcuts/shortcut-registry";
import { GUIDE, type GuideSection, SHORTCUTS_ID } from "./guide";
import { buildHelpSearchIndex, type HelpSearchEntry, type ShortcutGroup } from "./search-index";
import "./help.css";

/** The guide to what this build can do, with the keys as they are set now. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Help");
  // Decided once per mount. Lists, search and foot all use this selection, so none of them offers
  // a chapter that was left out.
  const sections = GUIDE.filter(({ needsPage }) => !needsPage || hasPage(needsPage));
  const registry = shellActions.shortcutRegistry as ShortcutRegistry | undefined;
  // A missing or unknown chapter in the parameters falls back to the first one.
  let current = sections.find(({ id }) => id === ctx.initialParams?.["chapter"]) ?? sections[0]!;
  const search = buildElement("input", {
    type: "text",
    id: "help-search",
    class: "kit-input",
    placeholder: "Search the guide",
    "aria-label": "Search the guide",
  });
  const searchBox = buildElement("div", { class: "help-search kit-search" }, createIcon("search"), search);
  // Calls `show` and not `goTo`, so the focus stays in the menu while its value changes.
  const chapters = buildElement(
    "select",
    { class: "help-chapters kit-input", "aria-label": "Chapter", onChange: () => show(chapters.value) },
    [...Map.groupBy(sections, ({ group }) => group)].map(([label, members]) =>
      buildElement(
        "optgroup",
        { label },
        members.map(({ id, title }) => buildElement("option", { value: id, text: title })),
      ),
    ),
  );
  const nav = buildElement("nav", { class: "help-nav", "aria-label": "Chapters" });
  // Can take the focus from `goTo`, but is no stop for the Tab key.
  const body = buildElement("article", { class: "help-body", tabindex: "-1" });
  container.replaceChildren(
    buildElement(
      "div",
      { class: "help-page" },
      buildElement("header", { class: "help-header" }, buildElement("h1", { text: "Help" }), searchBox, chapters),
      buildElement("div", { class: "help-columns" }, nav, body),
    ),
  );
  const typeahead = createTypeahead<HelpSearchEntry>({
    input: search,
    container: searchBox,
    listLabel: "Matching help",
    // Built on request from the registry, so that a result shows the keys as they are now.
    getEntries: () => buildHelpSearchIndex(sections, shortcutGroups(registry)),
    onSelect: ({ sectionId, anchor }) => {
      // Has to come first: the anchor is looked up among the elements that `show` has just drawn.
      // A result for a whole chapter has no anchor and ends here.
      show(sectionId);
      const target = anchor && body.querySelector<HTMLElement>(`[data-guide-anchor="${anchor}"]`);
      if (target) flashScrollTarget(target);
    },
  });
  // One listener on the body serves the links of each chapter, as `show` replaces them every time.
  body.addEventListener("click", (event) => {
    const { target } = event;
    const link = target instanceof Element ? target.closest<HTMLElement>("[data-guide-goto]") : null;
    if (!link) return;
    event.preventDefault();
    goTo(link.dataset.guideGoto!);
  });
  const stopListening = ctx.onNavigate(({ chapter }) => show(typeof chapter === "string" ? chapter : sections[0]!.id));
  const endStops = joinTabStops(nav, "button");
  // The id is the same as before, so this redraws the keys without touching the navigation or
  // resetting the scroll position.
  const stopFollowing = registry?.subscribe(() => show(current.id));
  show(current.id);
  return {
    focus: () => search.focus({ preventScroll: true }),
    destroy() {
      stopFollowing?.();
      stopListening();
      endStops();
      typeahead.destroy();
    },
  };

  /** A step of its own, so that Back returns to the chapter before. */
  function goTo(id: string): void {
    // Before `show`, which calls `keepNav` for a changed chapter: that call should meet the new
    // step, not the one being left.
    ctx.pushNav?.({ chapter: id });
    show(id);
    // The button that was pressed may be gone by now, since `show` rebuilds the list and the foot.
    // The focus moves to the text instead of getting lost.
    body.focus({ preventScroll: true });
  }

  function show(id: string): void {
    // Compares with what was asked for. An unknown id counts as other, keeps `current`, and lets
    // `keepNav` record the chapter that is really shown.
    const isOther = id !== current.id;
    current = sections.find((section) => section.id === id) ?? current;
    if (isOther) ctx.keepNav?.({ chapter: current.id });
    // Brings the menu into line when the change came from somewhere else.
    chapters.value = current.id;
    drawNav();
    const content = buildElement("div", { class: "help-prose" });
    if (current.id === SHORTCUTS_ID) renderShortcutGuide(content, shortcutGroups(registry));
    else content.innerHTML = current.html;
    fillKeys(content, registry);
    // Without an `href`, an `a` element can't be reached by the Tab key. The listener on the body
    // stops the jump that “#” would cause.
    for (const link of content.querySelectorAll<HTMLElement>("[data-guide-goto]")) link.setAttribute("href", "#");
    // Direct children only, numbered from 0 as in the search index. The list of contents appears
    // from two headings on.
    const headings = [...content.querySelectorAll<HTMLElement>(":scope > h4")];
    headings.forEach((heading, index) => {
      heading.dataset.guideAnchor = `h:${index}`;
      // They follow the title of the chapter.
      heading.setAttribute("aria-level", "3");
    });
    body.replaceChildren(
      buildElement("h2", { text: current.title }),
      ...(headings.length > 1 ? [createContents(headings)] : []),
      content,
      createPager(),
    );
    if (isOther) body.scrollTop = 0;
  }

  function drawNav(): void {
    const groups = Map.groupBy(sections, ({ group }) => group);
    nav.replaceChildren(
      ...[...groups].map(([name, members]) =>
        buildElement(
          "div",
          { class: "help-nav-group", role: "group", "aria-label": name },
          buildElement("span", { class: "help-nav-label", "aria-hidden": "true", text: name }),
          members.map((section) => createLink(section, section.title, "help-nav-item")),
        ),
      ),
    );
    // Scrolls just as far as needed, and not at all if the open chapter is in view.
    nav.querySelector(".active")?.scrollIntoView({ block: "nearest" });
  }

  // Whether it is active is settled when it is drawn, so the list must be drawn again after
  // `current` changes.
  function createLink({ id }: GuideSection, text: string, className: string): HTMLElement {
    const isActive = id === current.id;
    return buildElement("button", {
      type: "button",
      class: `${className}${isActive ? " active" : ""}`,
      "aria-current": isActive ? "page" : undefined,
      text,
      onClick: () => goTo(id),
    });
  }

  function createContents(headings: readonly HTMLElement[]): HTMLElement {
    return buildElement(
      "div",
      { class: "help-contents", role: "navigation", "aria-label": "In this chapter" },
      headings.map((heading) =>
        buildElement("button", {
          type: "button",
          class: "kit-chip",
          text: heading.textContent,
          onClick: () => flashScrollTarget(heading, { block: "start" }),
        }),
      ),
    );
  }

  function createPager(): HTMLElement {
    // Found by identity, which works because `current` is taken from `sections`. At the first
    // chapter `at - 1` is -1 and gives `undefined`, so an empty span takes the place of the link;
    // at the last one there is nothing after it.
    const at = sections.indexOf(current);
    const [before, after] = [sections[at - 1], sections[at + 1]];
    return buildElement(
      "div",
      { class: "help-pager" },
      before ? createLink(before, `← ${before.title}`, "help-pager-link") : buildElement("span"),
      after && createLink(after, `${after.title} →`, "help-pager-link"),
    );
  }
}

/** From the tables that the keys themselves come from. Actions that this build can't do aren't there. */
function shortcutGroups(registry: ShortcutRegistry | undefined): readonly ShortcutGroup[] {
  // Entries without keys are dropped. One with keys stays if the user set them or if a shell
  // command of that id exists. Without a registry this group is empty, and the editor's keys are
  // still listed.
  const window = (registry?.list() ?? []).flatMap(({ id, label, combo, source }) =>
    combo && (source === "user" || shellCommands.get(id)) ? [[formatCombo(combo), label] as const] : [],
  );
  const editor = Object.values(EDITOR_KEYS).map(({ key, label }) => [editorKeys(key), label] as const);
  return [
    { title: "Everywhere", shortcuts: window },
    { title: "In a note's text", shortcuts: editor },
  ];
}

/** The editor writes its keys in another way: "Mod-Shift-x". */
function editorKeys(key: string): string {
  // Single letters become capitals, and “ArrowUp” becomes “Up”, which the table below turns into
  // “↑”. Other names stay as words.
  const parts = key.split("-").map((part) => (part.length === 1 ? part.toUpperCase() : part.replace("Arrow", "")));
  const arrows: Readonly<Record<string, string>> = { Up: "↑", Down: "↓" };
  const last = parts.pop()!;
  // Lets `formatCombo` write the modifiers by adding a stand-by key “A” and cutting that last
  // character off. For “Mod-Shift-x” it formats “Mod+Shift+A”; if that gives “Ctrl+Shift+A”, what
  // remains is “Ctrl+Shift+”, and the “X” follows. A key without modifiers gets no prefix.
  const prefix = parts.length > 0 ? formatCombo(`${parts.join("+")}+A`).slice(0, -1) : "";
  return prefix + (arrows[last] ?? last);
}

/**
 * The headings go straight into the container, where `show` finds and numbers them. The rows carry
 * `s:group:row`, so the second row of the first group is `s:0:1`. These numbers fit the search
 * because both take their groups from `shortcutGroups`, in the same order.
 */
function renderShortcutGuide(container: HTMLElement, groups: readonly ShortcutGroup[]): void {
  container.append(
    buildElement("p", {
      class: "kit-notice",
      text: "The keys of a note's text work while the caret is in it. All others can be changed under Settings, Keyboard.",
    }),
    ...groups.flatMap(({ title, shortcuts }, group) => [
      buildElement("h4", { text: title }),
      buildElement(
        "table",
        { class: "help-shortcuts" },
        buildElement(
          "tbody",
          null,
          shortcuts.map(([keys, description], row) =>
            buildElement(
              "tr",
              { "data-guide-anchor": `s:${group}:${row}` },
              buildElement("td", null, buildElement("kbd", { class: "kit-keys", text: keys })),
              buildElement("td", { text: description }),
            ),
          ),
        ),
      ),
    ]),
  );
}

/**
 * Runs on each drawing, after the markup is in place. The `kbd` elements of the shortcut tables
 * have neither attribute and keep their text.
 */
function fillKeys(content: HTMLElement, registry: ShortcutRegistry | undefined): void {
  for (const element of content.querySelectorAll<HTMLElement>("kbd[data-action]")) {
    const id = element.dataset.action!;
    const combo = registry?.getCombo(id);
    // An action that the registry doesn't know, or a missing registry, leaves the bare id as its
    // name.
    const label = registry?.list().find((entry) => entry.id === id)?.label ?? id;
    element.className = "kit-keys";
    // Without keys, the action is found by its name.
    element.textContent = combo ? formatCombo(combo) : `“${label}” in Quick Open`;
  }
  for (const element of content.querySelectorAll<HTMLElement>("kbd[data-keys]")) {
    // Replaces the text written in the guide, which is there for reading the source: “Ctrl+C”
    // gives way to what `formatCombo` makes of “Mod+C”.
    element.textContent = formatCombo(element.dataset.keys!);
  }
}
