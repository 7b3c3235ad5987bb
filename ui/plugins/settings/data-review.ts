/*
 * Builds two blocks that put a plug-in's stored data before the person, each with a checkbox whose
 * state the caller reads later through a function. Nothing is deleted here: keepsChoices tells the
 * caller whether the settings stay, and isToGo whether inherited data is to go first. The first
 * block rewrites its two lists when its checkbox changes, while the second is built once from what
 * it is given.
 */
import { buildElement } from "../../kit/build-element";
import type { SettingField } from "../../records/plugin-api/settings";
import type { PluginDataReview } from "../contracts/sessions";
import { createFact } from "./trust-review";

const STORED = [
  ["synced", "What it keeps in this vault"],
  ["local", "What it keeps on this device"],
  ["checkpoints", "How far its background jobs are"],
  ["choices", "Its settings, and which device runs its jobs"],
] as const;

/** What goes for good. An installed plug-in keeps what the person has chosen for it, unless that is to go, too. */
export function createDataReview(
  review: PluginDataReview,
  isInstalled: boolean,
): { readonly element: HTMLElement; keepsChoices(): boolean } {
  // For a removed plug-in the box starts checked and is not put on the page below, so the choices
  // are among what goes and keepsChoices returns false.
  const input = buildElement("input", { type: "checkbox", checked: !isInstalled, onChange: () => show() });
  const facts = buildElement("dl", { class: "plugin-facts plugin-removal" });
  const show = () => {
    const stored = STORED.filter(([name]) => review[name]);
    // With synced and choices stored and the box clear, the first list names both and the second
    // only what is kept in the vault. Checking the box adds the settings to the second.
    const going = stored.filter(([name]) => name !== "choices" || input.checked);
    const list = (names: typeof stored) => names.map(([, text]) => text).join("\n") || "Nothing";
    facts.replaceChildren(
      createFact("Retained if you cancel", list(stored)),
      createFact("Deleted if you continue", list(going)),
    );
  };
  // Fills the lists for the first time, since the change event comes only once somebody uses the
  // box.
  show();
  const element = buildElement("div", { class: "plugin-review" }, [
    buildElement("p", {
      text: isInstalled
        ? "The plugin stays, and begins without what it has stored."
        : "This has stayed since the plugin was removed, so that it finds it again. Here you delete it for good.",
    }),
    facts,
    isInstalled &&
      review.choices &&
      buildElement("label", { class: "kit-check" }, input, "Delete its settings and the choice of its device, too"),
  ]);
  return { element, keepsChoices: () => !input.checked };
}

/**
 * What a plug-in would find that another one stored under its id, with the offer to delete that first. Null if there is
 * nothing.
 */
export function createInheritedData(
  data: PluginDataReview | null,
  secrets: readonly SettingField[],
): {
  readonly element: HTMLElement;
  isToGo(): boolean;
} | null {
  const { synced = false, local = false, choices = false } = data ?? {};
  const hasData = synced || local;
  if (!hasData && !choices && secrets.length === 0) return null;
  // With neither synced nor local this ends at the device, which does not show, because the text
  // below uses it only with hasData.
  const place = synced && local ? "in this vault and on this device" : synced ? "in this vault" : "on this device";
  const found = [
    hasData && `data ${place}`,
    choices && "settings",
    secrets.length > 0 &&
      `${secrets.length === 1 ? "a secret" : "secrets"} (${secrets.map(({ title }) => title).join(", ")})`,
  ];
  const input = buildElement("input", { type: "checkbox" });
  const element = buildElement("div", { class: "plugin-list-block" }, [
    buildElement("h3", { text: "It finds stored data" }),
    buildElement("p", {
      text: `Under its name there ${hasData || (!choices && secrets.length === 1) ? "is" : "are"} ${found.filter(Boolean).join(", and ")}: from an earlier plugin, or from this one on another device.`,
    }),
    buildElement("label", { class: "kit-check" }, input, "Delete all of this first"),
  ]);
  return { element, isToGo: () => input.checked };
}
