import { buildElement } from "../../kit/build-element";
import type { SettingField } from "../../records/plugin-api/settings";
import type { PluginDataReview } from "../contracts/sessions";
import { createFact } from "./trust-review";

const NAMESPACES = [
  ["synced", "What it keeps in this vault"],
  ["local", "What it keeps on this device"],
  ["checkpoints", "How far its background jobs are"],
] as const;

/** What goes for good. */
export function createDataReview(review: PluginDataReview): HTMLElement {
  const stored = NAMESPACES.filter(([name]) => review[name]).map(([, text]) => text);
  return buildElement("div", { class: "plugin-review" }, [
    buildElement("p", {
      text: "This stays when a plugin is removed, so that it finds it again. Here you delete it for good.",
    }),
    buildElement("dl", { class: "plugin-facts" }, [createFact("What is deleted", stored.join("\n") || "Nothing")]),
  ]);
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
  const { synced = false, local = false } = data ?? {};
  const hasData = synced || local;
  if (!hasData && secrets.length === 0) return null;
  const place = synced && local ? "in this vault and on this device" : synced ? "in this vault" : "on this device";
  const found = [
    hasData && `data ${place}`,
    secrets.length > 0 &&
      `${secrets.length === 1 ? "a secret" : "secrets"} (${secrets.map(({ title }) => title).join(", ")})`,
  ];
  const input = buildElement("input", { type: "checkbox" });
  const element = buildElement("div", { class: "plugin-list-block" }, [
    buildElement("h3", { text: "It finds stored data" }),
    buildElement("p", {
      text: `Under its name there ${hasData || secrets.length === 1 ? "is" : "are"} ${found.filter(Boolean).join(", and ")}: from an earlier plugin, or from this one on another device.`,
    }),
    buildElement("label", { class: "kit-check" }, input, "Delete all of this first"),
  ]);
  return { element, isToGo: () => input.checked };
}
