/*
 * Lists the tags of the vault and recolours, renames or deletes them everywhere. The tab opens
 * with the rows of the last visit or, without those, with a quick count of the tags in properties;
 * a full reading then replaces them. Readings and colour changes put a new array into `rows`,
 * which `render` filters and sorts for the virtual list. Changes run through `work`, which reports
 * a failure as a toast. Rename, delete and rebuild end with a new reading, while a new colour is
 * only put into the rows.
 */
import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { compareNames } from "../../shared/name-order";
import { Slices } from "../../shared/slices";
import { defaultTagColor } from "../../ui/editor/kit/hover-actions/tag-pill-actions";
import { enhanceColorInput } from "../../ui/editor/properties/color-picker";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createIconButton } from "../../ui/kit/controls";
import { showConfirmDialog, showPromptDialog } from "../../ui/kit/dialogs";
import { joinTabStops } from "../../ui/kit/joined-stops";
import { openWhenLoaded } from "../../ui/kit/keep-typing";
import { showToast } from "../../ui/kit/toast";
import type { TagRegistry } from "../../ui/note/tags/records";
import type { TagRegistryCache } from "../../ui/note/tags/tag-registry-cache";
import { tagToken } from "../../ui/note/text/inline-tags";
import { notesToRenameIn, renameTag, tagNameOf, tagNameProblem } from "../../ui/note-actions/vault-renames/rename-tag";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { foldText } from "../../ui/search/fold-text";
import { formulasWithTag } from "../../ui/search/formulas/holders";
import { quoteQueryValue } from "../../ui/search/language/write";
import { getVaultTags } from "../../ui/shell/editor-services";
import { type VirtualRow, VirtualRows } from "../../ui/shell/navigation-drawer/virtual-rows";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { createManagerFilter, createManagerSort, type ManagerSort, showManager } from "./manager-controls";
import type { MountedTab, SettingsPagePorts, SettingsTabContent } from "./tab";
import { describeRest, namesOf, withProgress } from "./work-progress";
import "./managers.css";

export const tagsTab: SettingsTabContent = {
  failure: { title: "Tags unavailable", text: "The tags could not be read." },
  mount: (panel, page) => new TagManager(panel, page),
};

interface TagRow extends VirtualRow {
  readonly tag: string;
  /** Notes that have it in their properties or their text. */
  readonly count: number;
  /**
   * Comes from the full reading. The quick count in `start` doesn't look into texts and puts 0
   * here.
   */
  readonly inlineCount: number;
  /** Null until it is known where the tag is used. */
  readonly noteIds: readonly string[] | null;
  /**
   * Six hex digits after a #, or null when the registry has no colour in that form; the row then
   * shows the usual one.
   */
  readonly color: string | null;
}

/** What the tab showed last, to be there at once the next time. */
let lastRows: readonly TagRow[] = [];

/** Every tag of the vault: its colour, its uses, and what can be done to it everywhere at once. */
class TagManager implements MountedTab {
  private sort: ManagerSort = "name";
  private readonly filter = createManagerFilter("tags", () => this.render());
  private readonly sortButton = createManagerSort(this.sort, (sort) => {
    this.sort = sort;
    this.render();
  });
  private readonly status = buildElement("p", { class: "settings-manager-status", role: "status" });
  private readonly list = buildElement("div", { class: "settings-manager-list", role: "list", "aria-label": "Tags" });
  private readonly virtual: VirtualRows<TagRow>;
  /**
   * An element can be given another row by `updateRow`, so its handlers ask here for the present
   * one instead of keeping the row they were created with. The map is weak, so it doesn't hold on
   * to elements that were dropped.
   */
  private readonly rowOf = new WeakMap<HTMLElement, TagRow>();
  private readonly ctx: PageContext;
  private readonly data: VaultDataLayer | null;
  /**
   * May be the very array that `lastRows` holds. It is replaced as a whole and never changed in
   * place.
   */
  private rows = lastRows;
  private isDestroyed = false;
  private refreshing: Promise<void> | null = null;
  /**
   * Set by each request for a reading and cleared when one begins, so it tells whether something
   * was asked for in the meantime.
   */
  private isStale = false;
  private isRenaming = false;
  private readonly stopFollowing: (() => void) | undefined;

  constructor(panel: HTMLElement, page: SettingsPagePorts) {
    this.ctx = page.ctx;
    this.data = page.data;
    const rebuild = createButton({
      label: "Rebuild inline counts",
      small: true,
      kind: "quiet",
      onClick: () => void this.rebuild(rebuild),
      attributes: { title: "Scan all note bodies and recalculate inline tag counts" },
    });
    showManager(
      panel,
      {
        title: "Tags",
        hint: "Every tag used in note properties or inline as #tag, with its colour and how many notes use it. Click a tag to search for it.",
        tools: [
          this.filter,
          this.sortButton,
          createIconButton({ label: "Refresh tag counts", icon: "refresh", onClick: () => void this.refresh() }),
        ],
      },
      this.status,
      this.list,
      buildElement("div", { class: "settings-manager-footer" }, rebuild),
    );
    joinTabStops(this.list, "button, input");
    this.virtual = new VirtualRows<TagRow>({
      container: this.list,
      createRow: (row) => this.createRow(row),
      updateRow: (element, row) => this.updateRow(element, row),
    });
    this.status.textContent = "Loading tags…";
    // Comes after `virtual` is set, which `render` needs. Without rows from last time it is left
    // out, as it would replace the loading text with the claim that the vault has no tags.
    if (this.rows.length > 0) this.render();
    document.addEventListener("quimbel:tagUsageChanged", this.usageChanged);
    document.addEventListener("quimbel:tagRegistryChanged", this.coloursChanged);
    // A vault that was just opened finds its notes only now.
    this.stopFollowing = page.data?.onVaultChange(({ fullReset }) => fullReset && this.usageChanged());
    void this.start();
  }

  /**
   * A reading under way isn't broken off. It still fills `lastRows` for the next visit, but the
   * flag keeps it from rendering and from starting another round.
   */
  destroy(): void {
    this.isDestroyed = true;
    document.removeEventListener("quimbel:tagUsageChanged", this.usageChanged);
    document.removeEventListener("quimbel:tagRegistryChanged", this.coloursChanged);
    this.stopFollowing?.();
    this.virtual.dispose();
  }

  /**
   * Being an arrow function in a field, it keeps its `this` when the document calls it, and
   * `destroy` can remove the same function that was added.
   */
  private readonly usageChanged = () => {
    // Each renamed note tells of itself; counting all of them anew each time would hold up the others.
    if (!this.isRenaming) void this.refresh();
  };

  /**
   * Colours come from the cached registry, so nothing is counted again. With no registry at hand
   * every row falls back to null, the usual colour.
   */
  private readonly coloursChanged = () => {
    const registry = getVaultTags()?.getCachedTagRegistry() ?? {};
    this.rows = this.rows.map((row) => {
      const color = colourOf(registry, row.tag);
      return color === row.color ? row : { ...row, color };
    });
    this.render();
  };

  /**
   * Throws without a vault, so it is called only inside the `try` of `read` or in a function
   * handed to `work`.
   */
  private tags(): TagRegistryCache {
    const tags = getVaultTags();
    if (!tags) throw new Error("No vault is open.");
    return tags;
  }

  /** The tags in properties are known at once. Those in texts may have to wait until the notes have been read. */
  private async start(): Promise<void> {
    const { data } = this;
    if (this.rows.length === 0 && data) {
      const registry = getVaultTags()?.getCachedTagRegistry() ?? {};
      // Tags of the registry start at 0, so that unused ones get a row, too. With `idea` only
      // registered and `work` in two notes, this ends as idea 0, work 2.
      const counts = new Map(Object.keys(registry).map((tag) => [tag, 0]));
      const slices = new Slices();
      for (const { tags } of data.listFiles()) {
        for (const tag of tags ?? []) if (typeof tag === "string") counts.set(tag, (counts.get(tag) ?? 0) + 1);
        if (slices.due()) await slices.rest();
      }
      // The loop can pause between files, and the tab may have been destroyed in such a pause.
      if (this.isDestroyed) return;
      this.rows = [...counts].map(([tag, count]): TagRow => {
        // The null in `noteIds` marks the row as provisional: `updateRow` keeps Rename and Delete
        // disabled until the full reading.
        return { key: tag, shape: "tag", tag, count, inlineCount: 0, noteIds: null, color: colourOf(registry, tag) };
      });
      // With nothing found so far the loading text stays, since tags may still turn up in the
      // texts.
      if (this.rows.length > 0) this.render();
    }
    await this.refresh();
  }

  /** Many changes in a row are one reading, or two. */
  private refresh(): Promise<void> {
    this.isStale = true;
    // Requests during a reading share its promise and only set the flag. Five of them during the
    // first reading lead to one more, so two in all.
    this.refreshing ??= (async () => {
      while (this.isStale && !this.isDestroyed) {
        // Cleared before the reading, not after it: a change that comes in while the notes are
        // read would be forgotten otherwise.
        this.isStale = false;
        await this.read();
      }
    })().finally(() => {
      this.refreshing = null;
    });
    return this.refreshing;
  }

  /**
   * Handles its own errors, so that `refresh` can be called without waiting for it. After a
   * failure the old rows stay, and the message is shown only when there are none.
   */
  private async read(): Promise<void> {
    try {
      const tags = this.tags();
      tags.invalidateTagListCache();
      const usage = await tags.collectTagUsage();
      const registry = await tags.loadTagRegistry();
      this.rows = [...usage].map(([tag, { noteIds, inlineNoteIds, inlineCount }]): TagRow => {
        // A note that has the tag both ways counts once: notes 1 and 2 in properties and 2 and 3
        // in texts make a count of 3.
        const ids = [...new Set([...noteIds, ...inlineNoteIds])];
        const color = colourOf(registry, tag);
        return { key: tag, shape: "tag", tag, count: ids.length, inlineCount, noteIds: ids, color };
      });
      lastRows = this.rows;
      if (!this.isDestroyed) this.render();
    } catch (error) {
      console.warn("[settings]", error);
      if (this.rows.length === 0) this.status.textContent = "Could not load tags. Try Refresh.";
    }
  }

  private render(): void {
    const filter = foldText(this.filter.value.trim());
    const byName = (a: TagRow, b: TagRow) => compareNames(a.tag, b.tag);
    // `filter` makes a new array, so the sorting leaves `rows` as it is. By count, larger ones
    // come first and names settle a tie: b 3, c 5, a 3 becomes c, a, b.
    const shown = this.rows
      .filter(({ tag }) => foldText(tag).includes(filter))
      .sort(this.sort === "name" ? byName : (a, b) => b.count - a.count || byName(a, b));
    this.virtual.setRows(shown);
    this.list.hidden = shown.length === 0;
    // An empty list has two reasons, and the filter's comes first: with a filter typed, the vault
    // may well have tags.
    this.status.textContent = shown.length > 0 ? "" : filter ? "No tags match the filter." : "No tags found in vault.";
  }

  private createRow(row: TagRow): HTMLElement {
    // `element` is declared further down. That works because this is called only after `element`
    // exists and `updateRow` has entered its row.
    const rowOf = () => this.rowOf.get(element)!;
    const color = buildElement("input", {
      type: "color",
      class: "settings-color-input",
      title: "Set tag colour",
      // Each step of the picker tells; only the last one is worth a write.
      onChange: () => void this.setColour(rowOf().tag, color.value),
    });
    const element = buildElement(
      "div",
      { class: "settings-manager-row", role: "listitem" },
      color,
      buildElement("button", {
        type: "button",
        class: "settings-manager-name",
        onClick: () => {
          const { tag } = rowOf();
          this.ctx.navigate("search", {
            searchQuery: tag.startsWith("@")
              ? `mention:${quoteQueryValue(tag.slice(1))}`
              : `tag:${quoteQueryValue(tag)}`,
          });
        },
      }),
      buildElement("span", { class: "settings-manager-count" }),
      createIconButton({ label: "Rename tag", icon: "edit", onClick: () => void this.rename(rowOf()) }),
      createIconButton({ label: "Delete tag", icon: "delete", onClick: () => void this.delete(rowOf()) }),
    );
    // Has to come before the colour input is enhanced: `isCleared` asks for the row, which this
    // call enters.
    this.updateRow(element, row);
    enhanceColorInput(color, {
      clearLabel: "Default colour",
      isCleared: () => rowOf().color === null,
      onClear: () => {
        // Read once, before the write: the element may show another tag by the time that is done.
        const { tag } = rowOf();
        color.value = defaultTagColor(tag);
        void this.work(async () => {
          await this.tags().clearTagColour(tag);
          this.take(tag, null);
        });
      },
    });
    return element;
  }

  private updateRow(element: HTMLElement, row: TagRow): void {
    this.rowOf.set(element, row);
    const { tag, count, inlineCount, noteIds } = row;
    const color = element.querySelector("input")!;
    // A colour input takes only the form #rrggbb, which is why `colourOf` lets nothing else
    // through.
    color.value = row.color ?? usualColour(tag);
    color.setAttribute("aria-label", `Colour of ${tag}`);
    // Found by position, in the order in which `createRow` adds them. Another button placed before
    // or between them would shift the names.
    const [name, rename, remove] = element.querySelectorAll("button");
    name!.textContent = tagToken(tag);
    const counter = element.querySelector<HTMLElement>(".settings-manager-count")!;
    counter.textContent = count.toLocaleString();
    const files = `${count.toLocaleString()} ${count === 1 ? "file" : "files"}`;
    // Two files with three inline uses read "2 files; 3 inline"; two files without any read "2
    // files in properties". An unused tag gets no title.
    counter.title = inlineCount > 0 ? `${files}; ${inlineCount} inline` : count > 0 ? `${files} in properties` : "";
    element.classList.toggle("settings-manager-row--unused", count === 0);
    rename!.disabled = noteIds === null;
    rename!.setAttribute("aria-label", `Rename tag ${tag}`);
    // A count of 0 isn't enough: in a provisional row it says nothing about the texts, so the
    // usage has to be known as well.
    remove!.disabled = noteIds === null || count > 0;
    remove!.setAttribute("aria-label", `Delete tag ${tag}`);
    remove!.dataset.tooltip = count > 0 ? "Remove tag from all notes first" : "Delete tag";
  }

  private async setColour(tag: string, color: string): Promise<void> {
    const isLight = document.documentElement.dataset.theme === "light";
    await this.work(async () => {
      // The background is the same colour with two more hex digits for its opacity: 22 is 34 of
      // 255, about 13%, and 26 is 38 of 255, about 15%. The theme at the time of choosing decides
      // which one is stored.
      await this.tags().setTagColour(tag, { color, bg: `${color}${isLight ? "22" : "26"}` });
      // Reached only when the write succeeded, so the rows don't show a colour that wasn't stored.
      this.take(tag, color);
    });
  }

  private take(tag: string, color: string | null): void {
    this.rows = this.rows.map((row) => (row.tag === tag ? { ...row, color } : row));
    this.render();
  }

  /**
   * Gives the new name the old colour, then rewrites the notes, and drops the old tag last. Does
   * nothing for a provisional row, whose notes aren't known.
   */
  private async rename({ tag, noteIds, inlineCount }: TagRow): Promise<void> {
    const { data } = this;
    if (!data || !noteIds) return;
    const count = noteIds.length;
    // Serves only the hint in the prompt. If the formulas can't be read, the hint is missing but
    // the tag can still be renamed.
    const formulas = Promise.all([data.getPropertyDefs(), data.listSearchQueries()])
      .then(([definitions, queries]) => formulasWithTag(definitions, queries, tag))
      .catch(() => []);
    const typed = await openWhenLoaded(formulas, (holders) =>
      showPromptDialog({
        heading: `Rename tag "${tag}"`,
        message:
          `This will update ${count.toLocaleString()} ${count === 1 ? "note" : "notes"}.` +
          (inlineCount > 0 ? ` Includes renaming inline ${tagToken(tag)} in ${countOf(inlineCount, "text")}.` : "") +
          (count > 50 ? " This may take a moment for large vaults." : "") +
          (holders.length > 0
            ? ` ${namesOf(holders)} will go on asking for “${tag}” in a formula until you change that there.`
            : ""),
        defaultValue: tag,
        confirmText: "Rename",
        validate: (text) => tagNameProblem(tagNameOf(text), tag),
        warn: (text) => {
          const name = tagNameOf(text);
          const isKnown = name !== tag && this.rows.some((row) => row.tag === name);
          return isKnown ? "There is such a tag already: the two become one." : "";
        },
      }),
    );
    // A prompt closed without an answer counts as an empty name, and neither that nor the old name
    // changes anything.
    const to = tagNameOf(typed ?? "");
    if (to === "" || to === tag) return;
    this.isRenaming = true;
    await this.work(async () => {
      const tags = this.tags();
      const registry = await tags.loadTagRegistry();
      const color = colourOf(registry, tag);
      // A tag that is there already keeps its own colour.
      if (color && !colourOf(registry, to)) await tags.setTagColour(to, { color, bg: registry[tag]?.bg ?? null });
      // The row may be older than a note that the start has just found.
      const usage = (await tags.collectTagUsage()).get(tag);
      const users = [...noteIds, ...(usage?.noteIds ?? []), ...(usage?.inlineNoteIds ?? [])];
      const result = await withProgress(`Renaming “${tag}” to “${to}”`, (options) =>
        renameTag(data, notesToRenameIn(data, users), { from: tag, to }, options),
      );
      const rest = describeRest(result, data);
      if (rest) showToast({ message: `${rest} Searches go on asking for “${tag}”, too.`, duration: 15_000 });
      else {
        // Only when there is nothing to report. Otherwise the old tag stays registered with its
        // colour.
        await tags.removeTagFromRegistry(tag);
        await tags.forgetInlineTag(tag);
      }
    });
    // `work` swallows errors, so this is reached after a failure, too. If the flag stayed set,
    // usage events would be ignored from then on; the reading below makes up for those skipped
    // meanwhile.
    this.isRenaming = false;
    await this.refresh();
  }

  /**
   * Touches no note. It relies on `updateRow`, which enables the button only for a known count of
   * 0.
   */
  private async delete({ tag }: TagRow): Promise<void> {
    const isSure = await showConfirmDialog({
      heading: `Delete tag "${tag}"`,
      message: "This tag is unused and will be removed from the registry.",
      confirmText: "Delete",
      danger: true,
    });
    if (!isSure) return;
    await this.work(async () => {
      await this.tags().removeTagFromRegistry(tag);
      await this.tags().forgetInlineTag(tag);
    });
    await this.refresh();
  }

  private async rebuild(button: HTMLButtonElement): Promise<void> {
    const isSure = await showConfirmDialog({
      heading: "Rebuild inline tag counts",
      message: "All notes are read for that, which may take a moment.",
      confirmText: "Rebuild",
    });
    if (!isSure) return;
    const label = button.querySelector("span")!;
    // Stays disabled until the new counts are read, so that no second rebuild starts meanwhile.
    // Neither `work` nor `refresh` rejects, so the lines that restore the button are reached.
    button.disabled = true;
    label.textContent = "Rebuilding…";
    await this.work(() => this.tags().rebuildInlineTagCounts());
    await this.refresh();
    label.textContent = "Rebuild inline counts";
    button.disabled = false;
  }

  /**
   * Never rejects: after a failure the caller simply goes on. Whatever may happen only after a
   * success belongs inside `change`.
   */
  private async work(change: () => Promise<unknown>): Promise<void> {
    try {
      await change();
    } catch (error) {
      showToast({ message: `The tags could not be changed: ${messageOf(error)}` });
    }
  }
}

/**
 * Only own entries count, or a tag named `constructor` would find what every object inherits.
 * Forms such as `red` or `#fff` give null.
 */
function colourOf(registry: TagRegistry, tag: string): string | null {
  const color = Object.hasOwn(registry, tag) ? registry[tag]?.color : null;
  return typeof color === "string" && /^#[0-9a-f]{6}$/i.test(color) ? color : null;
}

/**
 * One sample colour for tags and one for mentions, kept for the theme they were asked under.
 */
let usual: { readonly theme: string | undefined; readonly tag: string; readonly mention: string } | null = null;

/** The theme has to be asked, which takes too long for each row. */
function usualColour(tag: string): string {
  const { theme, themePreset } = document.documentElement.dataset;
  const present = `${theme}/${themePreset}`;
  // Also true at the first call, when nothing is kept yet. Changing either the theme or its preset
  // makes a new key, so both samples are asked again.
  if (usual?.theme !== present) {
    usual = { theme: present, tag: defaultTagColor("tag"), mention: defaultTagColor("@mention") };
  }
  return tag.startsWith("@") ? usual.mention : usual.tag;
}
