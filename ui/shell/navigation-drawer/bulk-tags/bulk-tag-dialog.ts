/*
 * Shows the tags of several files in a modal dialog and changes them in bulk. `tags` is the
 * dialog's own picture of what each file has, and the counts, the addable tags and the rows are
 * derived from it anew at each draw. Ticks and Enter gather tags in `pending`, while the buttons
 * of a row act at once. Both ways end in `apply`, which has `applyBulkTagChanges` write the files
 * and takes over into `tags` only what was really written. Undo sends the same change back
 * reversed, and can do so after the dialog is closed.
 */
import { countOf } from "../../../../shared/count-of";
import { messageOf } from "../../../../shared/error-message";
import { compareNames } from "../../../../shared/name-order";
import { colourPill } from "../../../editor/kit/preview/inline-text";
import { previewServices } from "../../../editor/kit/preview/services";
import { editorServices } from "../../../editor/kit/services";
import { parseTagListText } from "../../../editor/kit/tag-list";
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { openModalFrame } from "../../../kit/modal-shell";
import { showToast, toastWhileSlow } from "../../../kit/toast";
import type { TagCount } from "../../../note/tags/records";
import { tagToken } from "../../../note/text/inline-tags";
import { foldText } from "../../../search/fold-text";
import {
  applyBulkTagChanges,
  type BulkTagChange,
  type BulkTagData,
  reversed,
  type TagChange,
  withChanges,
} from "./tag-changes";
import "./bulk-tag-dialog.css";

export interface BulkTagOptions {
  /** The selected notes, at least two. */
  readonly files: readonly { readonly id: string; readonly tags: readonly string[] }[];
  /** Other selected files, which have no tags. */
  readonly skipped: number;
  readonly data: BulkTagData;
}

const CLASS = "quimbel-bulk-tags";

type Tab = "selection" | "add";

/** Shows the tags of many notes, and puts tags on all of them or takes them off. */
export function showBulkTagDialog(options: BulkTagOptions): void {
  new BulkTagDialog(options);
}

class BulkTagDialog {
  /**
   * Tags by file id. The map is replaced as a whole after a write, and its size is the number of
   * selected files that "All" and "Add to all" go by.
   */
  private tags: ReadonlyMap<string, ReadonlySet<string>>;
  /**
   * Empty until `loadKnownTags` is done. Until then a typed tag that none of the files has counts
   * as new.
   */
  private known: readonly TagCount[] = [];
  private tab: Tab = "selection";
  /**
   * Ticked tags that aren't written yet. They outlast a change of the text or the tab, as `draw`
   * only reads them.
   */
  private readonly pending = new Set<string>();
  /**
   * True while `apply` writes, which lets no second `apply` begin.
   */
  private isBusy = false;
  private readonly input = buildElement("input", {
    type: "search",
    class: "kit-input",
    placeholder: "Search or create tags",
    "aria-label": "Search or create tags",
    autocomplete: "off",
    spellcheck: "false",
    onInput: () => this.typed(),
    onKeydown: (event) => this.inputKeyPressed(event),
  });
  private readonly tabs = buildElement("div", { class: "kit-segmented", role: "tablist", "aria-label": "Tags" });
  private readonly list = buildElement("div", { class: `${CLASS}__list` });
  private readonly add = createButton({ label: "Add tags", kind: "primary", onClick: () => this.addPending() });
  private readonly shell = openModalFrame({ testIdPrefix: "bulk-tags" });

  constructor(private readonly options: BulkTagOptions) {
    const { files, skipped } = options;
    this.tags = new Map(files.map(({ id, tags }) => [id, new Set(tags)]));
    const { shell } = this;
    shell.card.classList.add(CLASS);
    shell.titleEl.textContent = `Tags of ${countFiles(files.length)}`;
    shell.body.append(this.tabs, this.input, this.list);
    if (skipped > 0) {
      shell.body.append(
        buildElement("p", {
          class: "kit-field-hint",
          text: `${countFiles(skipped)} without tags ${skipped === 1 ? "is" : "are"} left out.`,
        }),
      );
    }
    shell.footer.append(createButton({ label: "Done", onClick: () => shell.cancel() }), this.add);
    // Drawn before the known tags are there, so the tags on the files can be worked with at once.
    // `loadKnownTags` draws again.
    this.draw();
    this.input.focus();
    void this.loadKnownTags();
  }

  /**
   * A missing tag service and a failed listing both end as an empty list, so the dialog still
   * works with the files' own tags and with new ones.
   */
  private async loadKnownTags(): Promise<void> {
    this.known =
      (await editorServices()
        .tags?.()
        ?.listTagsWithCounts()
        .catch(() => [])) ?? [];
    if (!this.shell.isClosed()) this.draw();
  }

  // What there is

  private get counts(): ReadonlyMap<string, number> {
    // Two files with {home} and {home, spring} give home 2 and spring 1. A tag that no file has is
    // absent, not 0.
    const counts = new Map<string, number>();
    for (const tags of this.tags.values()) for (const tag of tags) counts.set(tag, (counts.get(tag) ?? 0) + 1);
    return counts;
  }

  private get filter(): string {
    // Folded like the tags in `passes`, so that both sides compare alike. Empty text gives an
    // empty filter, which every tag passes.
    return foldText(this.input.value.trim().replace(/^#/, ""));
  }

  private passes(tag: string): boolean {
    return foldText(tag).includes(this.filter);
  }

  /** The known tags that not all of the notes have. */
  private get addable(): readonly TagCount[] {
    const { counts } = this;
    // With three files, a tag on two of them stays addable and one on all three drops out. A tag
    // on none has the count undefined, which differs from the size too.
    return this.known.filter(({ tag }) => counts.get(tag) !== this.tags.size);
  }

  /** The tag that the text names, if nobody knows it yet. */
  private get newTag(): string | null {
    // Text that names several tags gives no new one here. The comparison is exact, unlike the
    // folded one of `matchOf`.
    const [tag, ...others] = parseTagListText(this.input.value);
    if (!tag || others.length > 0 || this.counts.has(tag) || this.known.some((each) => each.tag === tag)) return null;
    return tag;
  }

  // Drawing

  private draw(): void {
    // Tabs and rows are built anew each time, so an element in them that had the focus is gone
    // afterwards and the caller has to set the focus again. The search field stays the same
    // element and keeps its text.
    const { counts, addable, pending } = this;
    const tab = (id: Tab, label: string, count: number) =>
      buildElement("button", {
        type: "button",
        class: `${CLASS}__tab`,
        role: "tab",
        "aria-selected": String(id === this.tab),
        "data-bulk-tags-tab": id,
        text: `${label} · ${count}`,
        onClick: () => {
          this.tab = id;
          this.draw();
          this.input.focus();
        },
      });
    this.tabs.replaceChildren(
      tab("selection", "On selection", counts.size),
      tab("add", "Add tags", addable.length + pending.size),
    );
    const rows = this.tab === "selection" ? this.selectionRows() : this.addRows();
    this.list.replaceChildren(...(rows.length > 0 ? rows : [this.createNote()]));
    this.add.disabled = this.isBusy || pending.size === 0;
    this.add.querySelector("span")!.textContent = pending.size > 1 ? `Add ${pending.size} tags` : "Add tag";
    // On the selection tab the button shows only while ticked tags wait to be written.
    this.add.hidden = this.tab === "selection" && pending.size === 0;
  }

  private createNote(): HTMLElement {
    const text =
      this.filter !== ""
        ? "No matching tags."
        : this.tab === "selection"
          ? "None of the selected files have tags."
          : "Every known tag is already on the selection.";
    return buildElement("p", { class: `${CLASS}__empty`, text });
  }

  private selectionRows(): HTMLElement[] {
    const { size } = this.tags;
    const sorted = [...this.counts].filter(([tag]) => this.passes(tag)).sort(([a], [b]) => compareNames(a, b));
    const { match } = this;
    return sorted.map(([tag, count]) => {
      const files = countFiles(count);
      // A tag that all files have isn't marked as the match, since Enter would have nothing to
      // add.
      return buildElement(
        "div",
        { class: rowClass(tag === match && count < size), "data-bulk-tag": tag },
        buildElement("span", { class: `${CLASS}__name` }, createChip(tag)),
        buildElement("span", {
          class: `${CLASS}__status`,
          text: count === size ? `All ${size}` : `${count} of ${size}`,
        }),
        count < size &&
          buildElement("button", {
            type: "button",
            class: `${CLASS}__link`,
            "data-bulk-tag-add-all": tag,
            disabled: this.isBusy,
            text: "Add to all",
            // The change names all files, but `applyBulkTagChanges` leaves out those that have the
            // tag: at "2 of 5" it writes three.
            onClick: () => void this.apply({ added: [tag], removed: [] }),
          }),
        buildElement("button", {
          type: "button",
          class: `${CLASS}__remove kit-glyph`,
          "data-bulk-tag-remove": tag,
          "aria-label": `Remove ${tagToken(tag)} from ${files}`,
          title: `Remove from ${files}`,
          disabled: this.isBusy,
          text: "×",
          onClick: () => void this.apply({ added: [], removed: [tag] }),
        }),
      );
    });
  }

  private addRows(): HTMLElement[] {
    const { newTag, addable, pending, match } = this;
    const known = new Set(addable.map(({ tag }) => tag));
    // Ticked tags that no other row stands for. They aren't filtered by the text, so they stay in
    // sight and can be unticked while something else is typed.
    const own = [...pending].filter((tag) => tag !== newTag && !known.has(tag));
    return [
      ...(newTag ? [this.createChoice(newTag, null, "new")] : []),
      ...own.map((tag) => this.createChoice(tag, null)),
      ...addable
        .filter(({ tag }) => this.passes(tag))
        .map(({ tag, count }) => this.createChoice(tag, count, tag === match ? "match" : "known")),
    ];
  }

  /** What Enter takes. */
  private get match(): string | null {
    // Only a single typed tag marks a row, though Enter takes a list of several as well.
    const [typed, ...others] = parseTagListText(this.input.value);
    return typed && others.length === 0 ? this.matchOf(typed) : null;
  }

  private createChoice(tag: string, count: number | null, kind: "new" | "known" | "match" = "known"): HTMLElement {
    const isNew = kind === "new";
    const checkbox = buildElement("input", {
      type: "checkbox",
      [isNew ? "data-bulk-tag-create" : "data-bulk-tag-choice"]: tag,
      onChange: () => this.toggle(tag),
    });
    checkbox.checked = this.pending.has(tag);
    return buildElement(
      "label",
      { class: `${rowClass(kind === "match")}${isNew ? ` ${CLASS}__row--create` : ""}` },
      checkbox,
      buildElement("span", { class: `${CLASS}__name` }, isNew && "Create ", createChip(tag)),
      count !== null && buildElement("span", { class: `${CLASS}__status`, text: count }),
    );
  }

  // What people do

  private typed(): void {
    // A tag that the notes don't have is meant to be added.
    const isOnSelection = [...this.counts.keys()].some((tag) => this.passes(tag));
    // The tab changes in this direction only. If the files have "home", typing "ho" stays on the
    // selection and "spr" goes on to the tags to add.
    if (this.tab === "selection" && this.filter !== "" && !isOnSelection) this.tab = "add";
    this.draw();
  }

  private inputKeyPressed(event: KeyboardEvent): void {
    // During composition Enter confirms the characters of an input method, and must not take a
    // tag.
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    // With "project" known, "proj, new" becomes "project" and "new". As "new" is neither listed
    // nor ticked, the first Enter ticks both and draws. At the second "new" is in `pending`, and
    // both are written.
    const tags = parseTagListText(this.input.value).map((typed) => this.matchOf(typed) ?? typed);
    // This has to be asked before the loop below ticks the tags, or every tag would pass as known.
    const isKnown = (tag: string) => this.matchOf(tag) === tag || this.pending.has(tag);
    // A new tag is ticked first, and made by the next Enter: no slip of the finger makes one.
    const isSure = tags.every(isKnown);
    for (const tag of tags) this.pending.add(tag);
    // Without a typed tag `every` is true of the empty list, so Enter writes what was ticked
    // before, if there is anything.
    if (!isSure) this.draw();
    else if (this.pending.size > 0) this.addPending();
  }

  /** The listed tag that a typed one means: itself, else one that begins with it, else one that has it in it. */
  private matchOf(typed: string): string | null {
    // Candidates come from the open tab alone, in the order of its rows, so that the first hit is
    // also the first such row.
    const listed =
      this.tab === "selection" ? [...this.counts.keys()].sort(compareNames) : this.addable.map(({ tag }) => tag);
    const word = foldText(typed);
    const tests = [
      (tag: string) => tag === typed,
      (tag: string) => foldText(tag).startsWith(word),
      (tag: string) => foldText(tag).includes(word),
    ];
    // Each test goes through the whole list before the next one counts. With "start" and "art"
    // listed, "art" finds itself, though "start" comes first and contains it.
    return tests.map((test) => listed.find(test)).find((tag) => tag !== undefined) ?? null;
  }

  private toggle(tag: string): void {
    // `delete` returns false if the tag wasn't there, so this one line flips the tick.
    if (!this.pending.delete(tag)) this.pending.add(tag);
    this.draw();
    // `draw` has replaced the checkbox that was clicked, so the focus goes to its successor. The
    // tag is escaped because it may hold characters that mean something in a selector.
    this.list.querySelector<HTMLElement>(`input[data-bulk-tag-choice="${CSS.escape(tag)}"]`)?.focus();
  }

  private addPending(): void {
    // A copy, because `apply` deletes from `pending` later, and tags can still be ticked during
    // the write.
    void this.apply({ added: [...this.pending], removed: [] });
  }

  private async apply(change: TagChange): Promise<void> {
    // Disabled buttons aren't enough, as Enter in the search field gets here too.
    if (this.isBusy) return;
    this.isBusy = true;
    this.draw();
    // Every file gets the same change. What a file has or lacks already is taken out of it in
    // `applyBulkTagChanges`.
    const plan = new Map([...this.tags.keys()].map((id) => [id, change]));
    const { changed, failed, error, untouched } = await toastWhileSlow(
      `Changing the tags of ${countFiles(plan.size)}…`,
      (signal) => applyBulkTagChanges(this.tags, plan, this.options.data, signal),
      { canCancel: true },
    );
    this.isBusy = false;
    // Files that failed or weren't reached keep their old tags here, so the counts show what is
    // written.
    this.tags = withChanges(this.tags, changed);
    // After adding, the selection tab shows the result with the text cleared. After a removal tab
    // and text stay, so the next tag of a filtered list can be removed. Only the added tags lose
    // their tick: one ticked during the write still waits.
    if (change.added.length > 0) {
      for (const tag of change.added) this.pending.delete(tag);
      this.tab = "selection";
      this.input.value = "";
    }
    // The dialog may be closed while the write runs. The toasts below are shown even then.
    if (!this.shell.isClosed()) {
      this.draw();
      this.input.focus();
    }
    tellFailure(failed, error);
    // Without a written file there is nothing to tell or to undo.
    if (changed.size === 0) return;
    const tags = [...change.added, ...change.removed].map(tagToken).join(", ");
    // One verb is enough, because each caller passes either added or removed tags, not both.
    const [verb, preposition] = change.added.length > 0 ? ["Added", "to"] : ["Removed", "from"];
    // If ten files were to change and the write was cancelled after six had begun, the other four
    // are named as left as they were.
    const end =
      untouched > 0 ? `, then stopped. ${countFiles(untouched)} ${untouched === 1 ? "is" : "are"} as before.` : "";
    showToast({
      message: `${verb} ${tags} ${preposition} ${countFiles(changed.size)}${end}`,
      action: { label: "Undo", onClick: () => void this.undo(changed) },
    });
  }

  private async undo(changed: BulkTagChange): Promise<void> {
    // Starts from the tags as they are now, not as they were after the change. A tag that the
    // dialog has since taken off a file again isn't removed twice.
    const outcome = await applyBulkTagChanges(this.tags, reversed(changed), this.options.data);
    this.tags = withChanges(this.tags, outcome.changed);
    if (!this.shell.isClosed()) this.draw();
    tellFailure(outcome.failed, outcome.error);
  }
}

/**
 * One toast stands for all the failed files, and its details show a single error, the first one in
 * the order of the plan.
 */
function tellFailure(failed: readonly string[], error: unknown): void {
  if (failed.length === 0) return;
  showToast({
    message: `The tags of ${countFiles(failed.length)} could not be changed.`,
    detail: { label: "Show details", text: messageOf(error) },
  });
}

function rowClass(isMatch: boolean): string {
  return `${CLASS}__row${isMatch ? ` ${CLASS}__row--match` : ""}`;
}

function createChip(tag: string): HTMLElement {
  // A tag that begins with "@" is drawn as a mention.
  const chip = buildElement("span", {
    class: tag.startsWith("@") ? "md-mention-pill" : "md-tag-pill",
    text: tagToken(tag),
  });
  colourPill(chip, previewServices().tagRegistry?.() ?? {});
  return chip;
}

function countFiles(count: number): string {
  return countOf(count, "file");
}
