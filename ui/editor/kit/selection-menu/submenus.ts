const MARGIN = 8;
const GAP = 6;
const LEAST_HEIGHT = 80;
const OPEN = "cm-sel-menu-group-open";

const triggerOf = (group: Element) => group.querySelector<HTMLElement>(":scope > button");
const panelOf = (group: Element) => group.querySelector<HTMLElement>(":scope > .cm-sel-submenu");

/** Opens and closes the submenus of a menu, by pointer and by keys. */
export function wireSubmenus(root: HTMLElement): void {
  const place = (event: Event) => {
    const group = findSubmenuGroup(root, event.target);
    const panel = group && panelOf(group);
    if (panel) positionSubmenu(group, panel);
  };
  root.addEventListener("pointerenter", place, true);
  root.addEventListener("pointerover", place);
  root.addEventListener("focusin", place);
  root.addEventListener("mousedown", (event) => {
    const group = findSubmenuGroup(root, event.target);
    if (!group || !panelOf(group)) return;
    event.preventDefault();
    toggleAndEnter(root, group);
  });
  root.addEventListener("keydown", (event) => handleKey(root, event));
}

/** The group whose trigger an event is about. */
export function findSubmenuGroup(root: HTMLElement, target: EventTarget | null): HTMLElement | null {
  if (!(target instanceof Element) || !root.contains(target)) return null;
  const group = target.closest<HTMLElement>(".cm-sel-menu-group");
  if (!group || !root.contains(group) || panelOf(group)?.contains(target)) return null;
  return target === group || triggerOf(group)?.contains(target) ? group : null;
}

function toggle(root: HTMLElement, group: HTMLElement): void {
  if (group.classList.contains(OPEN)) {
    close(group);
    return;
  }
  for (const other of openGroups(root)) if (!other.contains(group)) close(other);
  group.classList.add(OPEN);
  triggerOf(group)?.setAttribute("aria-expanded", "true");
  const panel = panelOf(group);
  if (panel) positionSubmenu(group, panel);
}

/** With the keys still in the text, Enter would write over what is selected there. */
function toggleAndEnter(root: HTMLElement, group: HTMLElement): void {
  toggle(root, group);
  if (group.classList.contains(OPEN)) panelOf(group)?.querySelector("button")?.focus();
}

function close(group: Element): void {
  group.classList.remove(OPEN);
  triggerOf(group)?.setAttribute("aria-expanded", "false");
}

function openGroups(root: HTMLElement): readonly Element[] {
  return [...root.querySelectorAll(`.${OPEN}`)];
}

function handleKey(root: HTMLElement, event: KeyboardEvent): void {
  const group = findSubmenuGroup(root, event.target);
  if (event.key === "Escape") {
    const open = openGroups(root);
    if (open.length === 0) return;
    event.preventDefault();
    // The menu itself stays for another Escape.
    event.stopPropagation();
    open.forEach(close);
    triggerOf(open[0]!)?.focus();
  } else if ((event.key === "Enter" || event.key === " ") && group && panelOf(group)) {
    event.preventDefault();
    toggleAndEnter(root, group);
  } else if (event.key.startsWith("Arrow")) {
    event.preventDefault();
    moveFocus(root, event);
  }
}

/** Left and right go through the row, up and down through a submenu. */
function moveFocus(root: HTMLElement, { key, target }: KeyboardEvent): void {
  const button = target as HTMLElement;
  const panel = button.closest<HTMLElement>(".cm-sel-submenu");
  const isSideways = key === "ArrowLeft" || key === "ArrowRight";
  const isAcross = isSideways !== root.classList.contains("cm-selection-menu-list");
  const group = findSubmenuGroup(root, button);
  if (!panel && !isAcross) {
    if (!group) return;
    if (!group.classList.contains(OPEN)) toggle(root, group);
    panelOf(group)?.querySelector("button")?.focus();
    return;
  }
  if (panel && isSideways) return;
  const selector = ":scope > button, :scope > .cm-sel-menu-group > button";
  const buttons = Array.from((panel ?? root).querySelectorAll<HTMLButtonElement>(selector)).filter(
    ({ disabled }) => !disabled,
  );
  const step = key === "ArrowRight" || key === "ArrowDown" ? 1 : -1;
  const next = buttons.indexOf(button as HTMLButtonElement) + step;
  buttons.at(next % buttons.length)?.focus();
}

/** Places a submenu beside what opens it, inside the window. */
export function positionSubmenu(group: HTMLElement, panel: HTMLElement, window = globalThis.window): void {
  const width = window.innerWidth || document.documentElement.clientWidth;
  const height = window.innerHeight || document.documentElement.clientHeight;
  const { style } = panel;
  const { display, visibility } = style;
  panel.classList.remove("cm-sel-submenu-above", "cm-sel-submenu-flipped");
  Object.assign(style, { display: "block", visibility: "hidden", maxHeight: "", overflowY: "", left: "0", top: "0" });
  const trigger = (triggerOf(group) ?? group).getBoundingClientRect();
  const size = panel.getBoundingClientRect();
  const isNested = group.parentElement?.closest(".cm-sel-submenu, .cm-selection-menu-list") != null;
  const { left, top, limit } = isNested ? placeBeside() : placeBelow();
  if (size.height > limit) Object.assign(style, { maxHeight: `${limit}px`, overflowY: "auto" });
  Object.assign(style, { left: `${left}px`, top: `${top}px`, display, visibility });

  function placeBelow() {
    const below = height - trigger.bottom - GAP - MARGIN;
    const above = trigger.top - GAP - MARGIN;
    const isAbove = size.height > below && above > below;
    const room = Math.max(LEAST_HEIGHT, isAbove ? above : below);
    panel.classList.toggle("cm-sel-submenu-above", isAbove);
    const start = Math.max(MARGIN, Math.min(trigger.left, width - MARGIN - size.width));
    return {
      left: start - trigger.left,
      top: isAbove ? -(Math.min(size.height, room) + GAP) : trigger.height + GAP,
      limit: room,
    };
  }

  function placeBeside() {
    const right = width - trigger.right - MARGIN;
    const isFlipped = size.width > right && trigger.left - MARGIN > right;
    panel.classList.toggle("cm-sel-submenu-flipped", isFlipped);
    const limit = Math.max(LEAST_HEIGHT, height - 2 * MARGIN);
    const start = Math.max(MARGIN, Math.min(trigger.top, height - MARGIN - Math.min(size.height, limit)));
    return { left: isFlipped ? -size.width : trigger.width, top: start - trigger.top, limit };
  }
}
