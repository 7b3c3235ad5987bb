/*
 * Keeps, in one variable of the module, the fetching functions that a platform registers, and
 * calls them for the import code. Callers ask nativeFetchCapabilities what is there before they
 * fetch, because fetching without a registered function fails.
 */
import type { FetchedImage, FetchedPage } from "../../../shared/bridge/native-fetch";

/** What the application can get from the web by itself, where a page of a browser may not. */
export interface NativeFetchCapabilities {
  readonly fetchImage?: (url: string) => Promise<FetchedImage>;
  readonly fetchRecipePage?: (url: string) => Promise<FetchedPage>;
  readonly fetchCaptions?: boolean;
}

/**
 * Until something is registered, the flags below are false and both fetches reject.
 */
let capabilities: NativeFetchCapabilities = {};

/** Adds what a platform can do when it starts. What isn't given stays as it was. */
export function registerNativeFetchCapabilities(given: NativeFetchCapabilities): void {
  const { fetchImage, fetchRecipePage, fetchCaptions } = given;
  // The three checks come before the assignment, so a wrong value leaves the earlier capabilities
  // untouched.
  if (fetchImage !== undefined && typeof fetchImage !== "function") {
    throw new TypeError("Native image capability requires a fetchImage function.");
  }
  if (fetchRecipePage !== undefined && typeof fetchRecipePage !== "function") {
    throw new TypeError("Native recipe page capability requires a fetchRecipePage function.");
  }
  if (fetchCaptions !== undefined && typeof fetchCaptions !== "boolean") {
    throw new TypeError("Native caption capability must be a boolean.");
  }
  // Undefined values are dropped, since spreading them would wipe out what was registered earlier.
  // Registering fetchImage and later only fetchCaptions leaves both in place.
  const named = Object.entries({ fetchImage, fetchRecipePage, fetchCaptions });
  capabilities = { ...capabilities, ...Object.fromEntries(named.filter(([, value]) => value !== undefined)) };
}

/**
 * Flags as of this call; a later registration doesn't change an object already handed out.
 */
export function nativeFetchCapabilities() {
  return Object.freeze({
    fetchImages: capabilities.fetchImage !== undefined,
    fetchRecipePages: capabilities.fetchRecipePage !== undefined,
    fetchCaptions: capabilities.fetchCaptions === true,
  });
}

export async function fetchNativeImage(url: string): Promise<FetchedImage> {
  // In an async function this throw reaches the caller as a rejected promise.
  if (!capabilities.fetchImage) throw new Error("Native image fetching is unavailable.");
  return capabilities.fetchImage(url);
}

export async function fetchRecipePage(url: string): Promise<FetchedPage> {
  if (!capabilities.fetchRecipePage) throw new Error("Native recipe page fetching is unavailable.");
  return capabilities.fetchRecipePage(url);
}
