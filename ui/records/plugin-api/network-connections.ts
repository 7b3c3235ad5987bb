/*
 * Checks the `network` member of a manifest and brings fixed origins to one spelling. Findings go
 * to the caller's `issues` and the loop goes on, so that one pass can report several entries.
 * Origins are rewritten on a clone of each entry. The settings must be summarised first, because
 * the declaration of an origin that a person sets is looked up there.
 */
import { cloneJson, isPlainObject } from "../../../shared/json/values";
import { type ContractIssue, checkClosedFields, contractIssue } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import type { SettingsSummary } from "./settings";
import { isLocalId } from "./text-rules";

/** An address that a plug-in may ask for something: one in the manifest, or one that a person sets. */
export type NetworkConnectionDeclaration =
  | { readonly id: string; readonly origin: string; readonly originSetting?: undefined }
  | {
      readonly id: string;
      readonly originSetting: string;
      readonly requireHttps: true;
      readonly origin?: undefined;
    };

const CODE = "manifest.invalid-network";

export interface NetworkConnections {
  /**
   * Entries in the list, faulty ones included; 0 when the list is absent or refused.
   */
  readonly count: number;
  /** The connections with their origins in canonical form. */
  readonly canonical: readonly unknown[] | null;
}

export function checkNetworkConnections(
  value: unknown,
  settings: SettingsSummary,
  issues: ContractIssue[],
): NetworkConnections {
  const report = (at: string, message: string, code = CODE) =>
    issues.push(contractIssue(code, `/network${at}`, message));
  if (value === undefined) return { count: 0, canonical: null };
  if (!Array.isArray(value) || value.length > PLUGIN_LIMITS.networkConnections) {
    report("", "Expected a bounded connection array.");
    return { count: 0, canonical: null };
  }
  const ids = new Set<string>();
  const canonical: unknown[] = [];
  for (const [index, entry] of value.entries()) {
    const at = `/${index}`;
    if (!isPlainObject(entry)) {
      report(at, "Expected a network connection object.");
      continue;
    }
    const connection = cloneJson(entry);
    // Kept before the checks, so a faulty connection stands in the result too. The canonical
    // origin is later written into this same object.
    canonical.push(connection);
    const { id, originSetting, requireHttps } = connection;
    const isFixed = Object.hasOwn(connection, "origin");
    const isSet = Object.hasOwn(connection, "originSetting");
    const members = isFixed ? ["id", "origin"] : ["id", "originSetting", "requireHttps"];
    checkClosedFields(connection, members, [], `/network${at}`, issues);
    // Equal flags mean that both members are there, or neither.
    if (isFixed === isSet) report(at, "Declare exactly one fixed or setting-derived origin.");
    if (!isLocalId(id)) report(`${at}/id`, "Invalid connection ID.");
    else if (ids.has(id)) report(`${at}/id`, "Duplicate network connection ID.", "manifest.duplicate-network-id");
    else ids.add(id);
    if (isFixed) {
      const origin = canonicalHttpsOrigin(connection["origin"]);
      if (origin === null) report(`${at}/origin`, "Expected an exact HTTPS origin.");
      else connection["origin"] = origin;
    }
    if (isSet) {
      const isUrl = typeof originSetting === "string" && settings.fields.get(originSetting)?.["type"] === "url";
      if (!isUrl) report(`${at}/originSetting`, "Expected a declared URL setting.");
      if (requireHttps !== true) report(`${at}/requireHttps`, "Setting-derived origins require HTTPS.");
    }
  }
  return { count: value.length, canonical };
}

/**
 * The one spelling of an origin that people approve and requests are held to, or null when the value is more than an
 * origin, not reached by HTTPS, or names a machine by its number or in the local network.
 */
export function canonicalHttpsOrigin(value: unknown): string | null {
  // Control characters are refused before parsing, because the URL parser drops tabs and line
  // breaks: a host with a tab in it would otherwise pass as the host without it.
  if (typeof value !== "string" || value.length > PLUGIN_LIMITS.pathBytes || /[\u0000-\u001f\u007f]/.test(value)) {
    return null;
  }
  const url = URL.parse(value);
  if (url?.protocol !== "https:" || url.username !== "" || url.password !== "") return null;
  if (url.pathname !== "/" || url.search !== "" || url.hash !== "") return null;
  const host = url.hostname.toLowerCase();
  // A final dot is refused too, since it would give one host a second spelling.
  const isLocal = host === "localhost" || /(?:\.localhost|\.local|\.)$/.test(host);
  // Brackets and colons mark an IPv6 host, digits and dots an IPv4 one, whose hexadecimal forms
  // the parser has already made decimal. `url.origin` drops the default port, so that
  // `Example.org:443` and `example.org` end alike.
  return isLocal || /[*:[]|^[\d.]+$/.test(host) ? null : url.origin;
}
