export interface DeepLRequest {
  readonly operation: "languages" | "translate";
  readonly apiKey: string;
  /** The form of a translation. */
  readonly body?: string;
}

/** Where a request to DeepL goes and how it looks, whoever sends it. */
export function describeDeepLRequest({ operation, apiKey, body }: DeepLRequest) {
  // Keys of free accounts say so, and work at an address of their own.
  const origin = apiKey.endsWith(":fx") ? "https://api-free.deepl.com" : "https://api.deepl.com";
  const headers = { "X-DeepL-Auth-Key": apiKey, Authorization: `DeepL-Auth-Key ${apiKey}` };
  if (operation === "languages") {
    return { url: `${origin}/v3/languages?resource=translate_text`, init: { method: "GET", headers } };
  }
  return {
    url: `${origin}/v2/translate`,
    init: {
      method: "POST",
      headers: { ...headers, "Content-Type": "application/x-www-form-urlencoded" },
      body: body ?? "",
    },
  };
}
