/*
 * Turns the plan that a model proposes for a live plug-in into a checked object with fixed member
 * names. Each part goes through a small reader that either returns the value or throws a refusal
 * naming the place at fault, so the first mistake ends the whole check. The readers build on one
 * another: lists call a reader for each item, and objects refuse unknown members before their
 * values are read.
 */
import { isPlainObject } from "../../../shared/json/values";
import type { ToolInput } from "../../../ui/ai/assistant/contracts";
import {
  PLUGIN_PERMISSIONS,
  PLUGIN_SETTING_STORAGES,
  PLUGIN_SETTING_TYPES,
} from "../../../ui/records/plugin-api/constants";
import { isCanonicalPluginId } from "../../../ui/records/plugin-api/text-rules";
import { assertMembers, refusal } from "./input";

/**
 * Items are counted for each list, and the other limits are in UTF-16 units.
 */
export const PLAN_LIMITS = Object.freeze({ items: 32, request: 8_000, text: 512, identifier: 128, origin: 256 });

/**
 * A letter has to come first: "a1.b-c" passes, "1a" and "_a" don't.
 */
const IDENTIFIER = /^[A-Za-z][\w.-]*$/;
/**
 * A port may follow the host, but even a single slash at the end is refused.
 */
const EXACT_ORIGIN = /^https:\/\/[^/?#]+$/i;

/** What the permissions and jobs of a plan come to, in words. */
const DERIVED: readonly (readonly [isPlanned: (permissions: readonly string[], jobs: number) => boolean, string])[] = [
  [(permissions) => permissions.includes("notes.read"), "Reads admitted non-private notes"],
  [(permissions) => permissions.some((name) => name.includes("write")), "May write after host confirmation"],
  [(permissions) => permissions.includes("network.request"), "May contact reviewed exact HTTPS origins"],
  [(_, jobs) => jobs > 0, "May run by itself, only on the device that you choose"],
];

/** Checks what the model means to build before it writes any code. Nothing is approved by that. */
export function planLiveCustomization(input: ToolInput): ToolInput {
  assertMembers(input, "plugin plan", [
    ...["request", "plugin_id", "contributions", "settings", "secret_names", "permissions", "connections"],
    ...["mutations", "jobs", "synthetic_fixtures", "side_effects"],
  ]);
  // Only checked: the request doesn't become part of the plan returned. It is also the one member
  // that can't be left out.
  readText(input["request"], "request", PLAN_LIMITS.request);
  const shown: ToolInput = isPlainObject(input["contributions"]) ? input["contributions"] : {};
  assertMembers(shown, "contributions", ["views", "commands", "navigation_items", "search_presentations"]);
  const settings = readList(input["settings"], "settings", readSetting);
  const namedConnections = readList(input["connections"], "connections", readConnection);
  const permissions = readList(input["permissions"], "permissions", (name) => {
    if (PLUGIN_PERMISSIONS.some((each) => each === name)) return name as string;
    throw refusal(`Unsupported planned permission "${String(name)}".`);
  });
  const texts = (name: string) => readList(input[name], name, readText);
  const jobs = texts("jobs");
  // Worked out from the permissions and jobs themselves, so these effects are listed even if the
  // model doesn't mention them. With "notes.read", "network.request" and one job, three lines are
  // added.
  const derived = DERIVED.flatMap(([isPlanned, line]) => (isPlanned(permissions, jobs.length) ? line : []));
  const { plugin_id: pluginId } = input;
  // An empty ID counts as none, and the plan then has no pluginId at all.
  if (pluginId && !isCanonicalPluginId(pluginId)) throw refusal("plugin_id must be a canonical plugin ID.");
  const shownTexts = (name: string) => readList(shown[name], `contributions.${name}`, readText);
  // The approvals are constants, and an input that brings members of its own for them has already
  // been refused. Only the outer object is frozen, not the lists and objects within it.
  return Object.freeze({
    ...(pluginId ? { pluginId } : {}),
    runtime: "live-sandboxed",
    contributions: {
      views: shownTexts("views"),
      commands: shownTexts("commands"),
      navigationItems: shownTexts("navigation_items"),
      searchPresentations: shownTexts("search_presentations"),
    },
    settings,
    secrets: { namesOnly: readList(input["secret_names"], "secret_names", readIdentifier), valuesAccepted: false },
    ...{ permissions, namedConnections, mutations: texts("mutations"), jobs },
    syntheticFixtures: texts("synthetic_fixtures"),
    sideEffectSummary: [...new Set([...texts("side_effects"), ...derived])],
    ...{ approvalGranted: false, activationApproved: false, vaultExamplesUsed: false },
  });
}

/** A list that isn't there is empty. Each item goes by its list and its place in it. */
function readList<T>(value: unknown, label: string, read: (item: unknown, label: string) => T): readonly T[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value) || value.length > PLAN_LIMITS.items) {
    throw refusal(`${label} must be a list of at most ${PLAN_LIMITS.items} items.`);
  }
  // The reader gets just the item and its label, so readText keeps its usual limit of 512. The
  // label tells the model where to look: a bad key in the third setting is reported as
  // "settings[2].key".
  return value.map((item, index) => read(item, `${label}[${index}]`));
}

/**
 * Spaces alone are refused, but a text that passes is returned untrimmed.
 */
function readText(value: unknown, label: string, max: number = PLAN_LIMITS.text): string {
  if (typeof value === "string" && value.trim() !== "" && value.length <= max) return value;
  throw refusal(`${label} must be a text of 1 to ${max} characters.`);
}

function readIdentifier(value: unknown, label: string): string {
  const text = readText(value, label, PLAN_LIMITS.identifier);
  if (IDENTIFIER.test(text)) return text;
  throw refusal(`${label} must be letters, digits and the signs . _ -`);
}

function readObject(value: unknown, label: string, members: readonly string[]): ToolInput {
  if (!isPlainObject(value)) throw refusal(`${label} must be an object.`);
  assertMembers(value, label, members);
  return value;
}

function readSetting(value: unknown, label: string) {
  const setting = readObject(value, label, ["key", "type", "storage", "purpose"]);
  const { type, storage, purpose } = setting;
  const key = readIdentifier(setting["key"], `${label}.key`);
  // A purpose may be left out, but null is refused like any other value that isn't text.
  const why = purpose === undefined ? {} : { purpose: readText(purpose, `${label}.purpose`) };
  if (
    !PLUGIN_SETTING_TYPES.some((each) => each === type) ||
    !PLUGIN_SETTING_STORAGES.some((each) => each === storage)
  ) {
    throw refusal(`${label} has an unsupported type or storage class.`);
  }
  // Refuses both mismatches: a secret in another storage, and another type in the storage for
  // secrets.
  if ((type === "secret") !== (storage === "encrypted-secret")) {
    throw refusal(`${label} must use encrypted-secret storage only for secret fields.`);
  }
  return { key, type, storage, ...why };
}

function readConnection(value: unknown, label: string) {
  const connection = readObject(value, label, ["id", "origin", "origin_setting"]);
  const id = readIdentifier(connection["id"], `${label}.id`);
  const { origin, origin_setting: setting } = connection;
  // An empty origin or setting counts as absent, so it becomes null here and isn't refused as a
  // text.
  const exactOrigin = origin ? readText(origin, `${label}.origin`, PLAN_LIMITS.origin) : null;
  const originSetting = setting ? readIdentifier(setting, `${label}.origin_setting`) : null;
  if (exactOrigin !== null && !EXACT_ORIGIN.test(exactOrigin)) {
    throw refusal(`${label}.origin must be an exact HTTPS origin without a path.`);
  }
  // The two sides are equal when both are given or both are missing. Past this check exactly one
  // is null, which the return below relies on.
  if ((exactOrigin === null) === (originSetting === null)) {
    throw refusal(`${label} must declare exactly one exact origin or origin setting.`);
  }
  return exactOrigin === null ? { id, originSetting } : { id, exactOrigin };
}
