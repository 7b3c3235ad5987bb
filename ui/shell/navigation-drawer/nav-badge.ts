import { buildElement } from "../../kit/build-element";

/** A number on an icon of the sidebar. */
export interface NavBadge {
  readonly count: number;
  readonly tone?: "neutral" | "attention";
  /** What is counted, as in "3 due today". */
  readonly label?: string;
  /** What the icon's tooltip lists. */
  readonly items?: readonly string[];
}

/** Null for anything that counts nothing. */
export function normalizeNavBadge(badge: NavBadge | null | undefined): Required<NavBadge> | null {
  if (!badge || !Number.isSafeInteger(badge.count) || badge.count < 1) return null;
  const { count, tone, label, items = [] } = badge;
  return {
    count,
    tone: tone === "attention" ? tone : "neutral",
    label: (typeof label === "string" && label.trim()) || `${count} due today`,
    items,
  };
}

/** Shows a badge on an icon whose own name is `name`, or takes it away. */
export function applyNavBadge(icon: HTMLElement, name: string, given: NavBadge | null | undefined): void {
  const badge = normalizeNavBadge(given);
  const spoken = [name, badge?.label].filter(Boolean).join(", ");
  icon.setAttribute("aria-label", spoken);
  icon.dataset.tooltip = badge ? [spoken, ...listed(badge)].join("\n") : spoken;
  icon.querySelector(".sidebar-badge")?.remove();
  icon.classList.toggle("has-badge", badge !== null);
  if (!badge) {
    for (const attribute of ["data-badge-count", "data-badge-tone", "data-badge-label"])
      icon.removeAttribute(attribute);
    return;
  }
  icon.dataset.badgeCount = String(badge.count);
  icon.dataset.badgeTone = badge.tone;
  icon.dataset.badgeLabel = badge.label;
  const tone = badge.tone === "attention" ? " is-attention" : "";
  icon.append(buildElement("span", { class: `sidebar-badge${tone}`, "aria-hidden": "true", text: badge.count }));
}

function listed({ count, items }: Required<NavBadge>): readonly string[] {
  const more = count - items.length;
  return items.length > 0 && more > 0 ? [...items, `+${more} more`] : items;
}

/** One badge for several icons. */
export function sumNavBadges(badges: readonly (NavBadge | null | undefined)[]): NavBadge | null {
  const known = badges.flatMap((badge) => normalizeNavBadge(badge) ?? []);
  if (known.length === 0) return null;
  return {
    count: known.reduce((sum, { count }) => sum + count, 0),
    tone: known.some(({ tone }) => tone === "attention") ? "attention" : "neutral",
    label: known.map(({ label }) => label).join(", "),
  };
}
