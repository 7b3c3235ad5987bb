import { messageOf } from "../../../../shared/error-message";
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import { showToast } from "../../../kit/toast";
import { hexOfChannels } from "../../../note/properties/color";
import type { TagColours, TagRegistryEntry } from "../../../note/tags/records";
import { tagToken } from "../../../note/text/inline-tags";
import { enhanceColorInput } from "../../properties/color-picker";
import { editorServices } from "../services";
import { installHoverPopup } from "./hover-popup";

const PILLS = ".md-tag-pill, .md-mention-pill, .cm-tag-pill, .cm-mention-pill";

export interface TagPillAction {
  /** The tag as the registry knows it: without its "#", a mention with its "@". */
  readonly tag: string;
  readonly token: string;
  readonly pill: HTMLElement;
  readonly event: Event;
}

export interface TagPillActionsOptions {
  readonly selector?: string;
  /** The editor whose pills count, with those outside of all editors. Without it, all count. */
  readonly getOwner?: () => Element | null | undefined;
  readonly onDelete: (action: TagPillAction) => void;
  /** Without it, every tag can be deleted. */
  readonly canDelete?: (pill: HTMLElement) => boolean;
}

/** Offers a colour for the tag below the pointer, and to delete it. The answer takes that away. */
export function installTagPillActions(root: HTMLElement, options: TagPillActionsOptions): () => void {
  const { selector = PILLS, getOwner } = options;
  let isPicking = false;

  const input = buildElement("input", {
    type: "color",
    class: "tag-pill-actions-color",
    title: "Set tag colour",
    "aria-label": "Set tag colour",
  });
  const remove = buildElement(
    "button",
    {
      type: "button",
      class: "tag-pill-actions-delete",
      title: "Delete tag",
      "aria-label": "Delete tag",
      onMousedown: (event: MouseEvent) => event.preventDefault(),
      onClick: (event: MouseEvent) => {
        event.preventDefault();
        event.stopPropagation();
        const pill = popup.current;
        if (pill) options.onDelete({ tag: pillKey(pill), token: pillToken(pill), pill, event });
        isPicking = false;
        popup.hide();
      },
    },
    createIcon("close", 14),
  );
  const popup = installHoverPopup(root, {
    element: buildElement("div", { class: "tag-pill-actions" }, input, remove),
    isInUse: () => isPicking,
    findTarget(node) {
      const pill = node.closest<HTMLElement>(selector);
      if (!pill || !root.contains(pill)) return null;
      const owner = getOwner?.();
      const editor = pill.closest(".cm-editor");
      return owner && editor && editor !== owner ? null : pill;
    },
    onShow(pill) {
      input.hidden = !editorServices().tags?.();
      remove.hidden = options.canDelete?.(pill) === false;
      if (!input.hidden) input.value = colourOf(pill) ?? defaultTagColor(pillKey(pill));
    },
  });

  const detach = enhanceColorInput(input, {
    clearLabel: "Default colour",
    isCleared: () => !popup.current || !colourOf(popup.current),
    onClear() {
      if (!popup.current) return;
      const key = pillKey(popup.current);
      input.value = defaultTagColor(key);
      paintTagPills(key, {});
      void storeColour(key, null);
    },
  });
  for (const type of ["focus", "click", "quimbel:color-picker-open"]) {
    input.addEventListener(type, () => {
      isPicking = true;
    });
  }
  for (const type of ["blur", "quimbel:color-picker-close"]) {
    input.addEventListener(type, () => {
      isPicking = false;
      popup.scheduleHide();
    });
  }
  input.addEventListener("input", () => {
    if (!popup.current) return;
    const key = pillKey(popup.current);
    const colours = { color: input.value, bg: tagBackground(input.value) };
    paintTagPills(key, colours);
    void storeColour(key, colours);
  });
  void paintKnownTags();

  return () => {
    detach();
    isPicking = false;
    popup.destroy();
  };
}

/** The colour that somebody gave the tag of a pill. */
function colourOf(pill: HTMLElement): string | null {
  return editorServices().tags?.()?.getCachedTagRegistry()[pillKey(pill)]?.color ?? null;
}

/** The pills show the colour already. One that can't be kept goes from them, too. */
async function storeColour(key: string, colours: TagColours | null): Promise<void> {
  const tags = editorServices().tags?.();
  try {
    await (colours ? tags?.setTagColour(key, colours) : tags?.clearTagColour(key));
  } catch (error) {
    paintTagPills(key, tags?.getCachedTagRegistry()[key] ?? {});
    showToast({ message: `The colour could not be saved. ${messageOf(error)}` });
  }
}

async function paintKnownTags(): Promise<void> {
  try {
    const registry = await editorServices().tags?.()?.loadTagRegistry();
    if (!registry) return;
    for (const pill of document.querySelectorAll<HTMLElement>(PILLS)) {
      const entry = registry[pillKey(pill)];
      if (entry?.color) paintPill(pill, entry);
    }
    document.dispatchEvent(new CustomEvent("quimbel:tagRegistryChanged"));
  } catch {
    // The pills keep their usual look.
  }
}

/** Gives all pills of a tag in the window its colours, or their usual look. */
export function paintTagPills(key: string, entry: TagRegistryEntry): void {
  const token = tagToken(key);
  for (const pill of document.querySelectorAll<HTMLElement>(PILLS)) {
    if (pillToken(pill) === token) paintPill(pill, entry);
  }
}

function paintPill(pill: HTMLElement, { color, bg }: TagRegistryEntry): void {
  pill.style.color = color ?? "";
  pill.style.background = color ? (bg ?? tagBackground(color)) : "";
}

/** The colour that a tag has without one of its own, as a colour input takes it. */
export function defaultTagColor(key: string): string {
  const isMention = key.startsWith("@");
  const isLight = document.documentElement.dataset.theme === "light";
  const [light, dark] = isMention ? ["#1976d2", "#64b5f6"] : ["#d63851", "#e94560"];
  const fallback = (isLight ? light : dark)!;
  const probe = buildElement("span", { hidden: true });
  probe.style.color = `var(${isMention ? "--color-mention" : "--tag-default-color"}, ${fallback})`;
  document.body.append(probe);
  try {
    return hexOfColor(getComputedStyle(probe).color) ?? fallback;
  } finally {
    probe.remove();
  }
}

/** Two more digits make a colour nearly transparent. */
function tagBackground(color: string): string {
  return `${color}26`;
}

function hexOfColor(color: string): string | null {
  const channels = /^rgba?\((\d+), (\d+), (\d+)/.exec(color)?.slice(1);
  return channels ? hexOfChannels(channels.map(Number)) : null;
}

function pillToken(pill: HTMLElement): string {
  return (pill.textContent ?? "").trim();
}

function pillKey(pill: HTMLElement): string {
  return pillToken(pill).replace(/^#/, "");
}
