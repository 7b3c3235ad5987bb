/*
 * Decides whether a plug-in can run on this host and, if not, gives a code for the reason. The
 * version is settled first, and the platform matters only once a version fits. Results are frozen,
 * and `ok` tells which of the two shapes a caller holds.
 */
import { PLUGIN_HOST_API_VERSION, type PluginPlatform } from "./constants";
import { compareSemVer, isInApiRange, parseApiRange, parseSemVer } from "./versions";

export type ApiCompatibility =
  | { readonly ok: true; readonly version: string; readonly major: number }
  | {
      readonly ok: false;
      readonly code: ApiIncompatibility;
      readonly requestedRange: string;
      readonly supportedVersions: readonly string[];
    };

export type ApiIncompatibility =
  "api.invalid-range" | "api.unsupported-version" | "api.incompatible-major" | "platform.unsupported";

export type PlatformCompatibility = ApiCompatibility & { readonly platform: PluginPlatform };

const SUPPORTED_API_VERSIONS: readonly string[] = Object.freeze([PLUGIN_HOST_API_VERSION]);

/** Chooses the highest supported version of the plug-in interface with which a plug-in works. */
export function checkPluginApiCompatibility(
  requestedRange: string,
  supported: readonly string[] = SUPPORTED_API_VERSIONS,
): ApiCompatibility {
  // Sorting works on the new array from `flatMap`; the caller's list, or the frozen default, stays
  // as it is.
  const versions = supported
    .flatMap((text) => {
      // A text that isn't a version, such as "soon", drops out and is also left out of a refusal's
      // list.
      const version = parseSemVer(text);
      return version ? [{ text, version }] : [];
    })
    .sort((a, b) => compareSemVer(b.version, a.version));
  const refuse = (code: ApiIncompatibility) =>
    Object.freeze({
      ok: false,
      code,
      requestedRange,
      supportedVersions: Object.freeze(versions.map(({ text }) => text)),
    });

  const range = parseApiRange(requestedRange);
  if (!range) return refuse("api.invalid-range");
  // Versions run from highest to lowest, so the first match is the best: "1.x" with 1.0.0, 1.10.0,
  // 2.0.0 and 1.9.0 gives 1.10.0.
  const chosen = versions.find(({ version }) => isInApiRange(version, range));
  if (chosen) return Object.freeze({ ok: true, version: chosen.text, major: chosen.version.major });
  // With only 1.0.0 supported, "^1.1.0" is an unsupported version of a known major, while "^2.0.0"
  // is an incompatible major.
  const knowsMajor = versions.some(({ version }) => version.major === range.min.major);
  return refuse(knowsMajor ? "api.unsupported-version" : "api.incompatible-major");
}

/** Whether a plug-in runs in this build: first by its range of versions, then by its platforms. */
export function checkPluginPlatformCompatibility(
  manifest: { readonly apiVersion: string; readonly platforms: readonly string[] },
  platform: PluginPlatform,
  supported: readonly string[] = SUPPORTED_API_VERSIONS,
): PlatformCompatibility {
  const api = checkPluginApiCompatibility(manifest.apiVersion, supported);
  if (!api.ok || manifest.platforms.includes(platform)) return Object.freeze({ ...api, platform });
  // The supported versions are given here as they were passed, neither sorted nor filtered.
  return Object.freeze({
    ok: false,
    code: "platform.unsupported",
    requestedRange: manifest.apiVersion,
    supportedVersions: Object.freeze([...supported]),
    platform,
  });
}
