import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { type StandIn, startStandIn } from "../../../dev/ai-provider/server";
import { setStandIn } from "../../platform/outside";
import type { TranslationRequest, TranslationResult } from "../../records/ai/translation";
import type { DeepLTransport } from "./deepl";
import type { ServiceResponse } from "./http";
import { OnDeviceTranslator } from "./on-device";
import { TranslationCache } from "./translation-cache";
import { ON_DEVICE_SERVICE, TranslationService } from "./translation-service";

let web: StandIn;
beforeAll(async () => {
  // The answer repeats the codes that were sent, so a test sees what reached the service: "dom:
  // PL>EN-US".
  web = await startStandIn({ translate: (text, from, to) => `${text}: ${from}>${to}` });
  setStandIn(web.origin);
});
afterAll(async () => {
  // Taken back before the server closes, so that nothing is led to an origin that no longer
  // answers.
  setStandIn(null);
  await web.close();
});

const WORD: TranslationRequest = { text: "dom", sentence: "To mój dom.", from: "Polish", to: "en" };

function createService(config: object = {}, options: object = {}) {
  // The key holds the name it was asked by, so a test can tell whose key was sent. "key-deepl"
  // also appears in a refusal below.
  const readApiKey = vi.fn((name: string): string | null => `key-${name}`);
  return { service: new TranslationService({ getConfig: () => config, readApiKey, ...options }), readApiKey };
}

describe("translation services", () => {
  it("ask DeepL unless another one is chosen, and tell it the sentence", async () => {
    // A name that no service has falls through to DeepL.
    const { service } = createService({ translationService: "anything" });
    // The service got PL and EN-US, but the result names the languages by their usual codes.
    expect(await service.translate(WORD)).toEqual({ translation: "dom: PL>EN-US", from: "pl", to: "en" });
    const asked = web.requests.at(-1)!;
    expect([asked.url, asked.headers["x-deepl-auth-key"]]).toEqual(["https://api.deepl.com/v2/translate", "key-deepl"]);
    // The sentence goes along as the context, form-encoded: a space becomes "+" and "ó" becomes
    // "%C3%B3".
    expect(asked.body).toBe("text=dom&source_lang=PL&target_lang=EN-US&context=To+m%C3%B3j+dom.");
  });

  it("ask Azure with its region", async () => {
    // The blanks around the region must be gone in the header.
    const { service } = createService({ translationService: "azure", azureTranslatorRegion: " westeurope " });
    expect(await service.translate(WORD)).toEqual({ translation: "dom: pl>en", from: "pl", to: "en" });
    const { url, headers, body } = web.requests.at(-1)!;
    expect(url).toMatch(/\/translate\?api-version=3\.0&from=pl&to=en$/);
    expect(headers["ocp-apim-subscription-region"]).toBe("westeurope");
    // Only the word is sent, without its sentence.
    expect(body).toBe('[{"Text":"dom"}]');
  });

  it.each(["deepl", "azure", ON_DEVICE_SERVICE])("see nothing of a private note: %s", async (translationService) => {
    // Earlier tests have left their requests on the server, so the number must stay the same, not
    // be zero. The mocks are new for each case and must not be called at all.
    const before = web.requests.length;
    const run = vi.fn();
    const onDevice = new OnDeviceTranslator({ run, resolveModel: () => "m" });
    const { service, readApiKey } = createService({ translationService }, { onDevice });
    await expect(service.translate({ ...WORD, private: true })).rejects.toThrow("disabled for private notes");
    expect([web.requests.length, readApiKey.mock.calls.length, run.mock.calls.length]).toEqual([before, 0, 0]);
  });

  // The first language has no known code at all. The second has one, but the service doesn't list
  // it, so the message names the service and the code.
  it.each<[string, Partial<TranslationRequest>, string]>([
    ["an unknown language", { from: "Klingonish" }, "Translation needs a supported source language or language code."],
    ["one that isn't offered", { from: "eu" }, 'DeepL does not support "eu" as a source language.'],
  ])("refuse %s", async (_, differences, message) => {
    await expect(createService().service.translate({ ...WORD, ...differences })).rejects.toThrow(message);
  });

  // The first reply repeats the key, which must come out as "…". An error without a message is
  // shown as JSON. An empty body leaves the status text, here "Busy". A 400 that names source_lang
  // becomes the error for the source language of the request, "pl". The last one succeeds by its
  // status but isn't JSON.
  it.each<[string, Omit<ServiceResponse, "ok" | "statusText">, string]>([
    [
      "quota",
      { status: 456, data: '{"message":"Quota of key-deepl exceeded"}' },
      "DeepL translation failed (456): Quota of … exceeded",
    ],
    ["an object", { status: 500, data: { error: { code: 1 } } }, 'DeepL translation failed (500): {"code":1}'],
    ["nothing", { status: 503, data: "" }, "DeepL translation failed (503): Busy"],
    [
      "a language",
      { status: 400, data: { message: "Value for 'source_lang' not supported." } },
      'DeepL does not support "pl" as a source language.',
    ],
    ["something odd", { status: 200, data: "<html>" }, "DeepL returned an unexpected response."],
  ])("say what a service objects to: %s", async (_, reply, message) => {
    const deepLTransport: DeepLTransport = {
      request: async ({ operation }) => {
        // The list of languages can't be had here, yet each case expects what the translation
        // itself answered. A missing list must not stop a translation.
        if (operation === "languages") throw new Error("away");
        // `ok` follows from the status, so only the reply with 200 is read as a translation.
        return { ok: reply.status === 200, statusText: "Busy", ...reply };
      },
    };
    await expect(createService({}, { deepLTransport }).service.translate(WORD)).rejects.toThrow(message);
  });

  it("ask for the languages once, however many words come at once", async () => {
    const { service } = createService();
    const before = web.requests.length;
    // Neither call waits for the other, so both need the list before it is there and must share
    // one request.
    await Promise.all([service.translate(WORD), service.translate(WORD)]);
    expect(web.requests.slice(before).filter(({ url }) => url.includes("/languages"))).toHaveLength(1);
  });

  it("translate on the device where there is a model", async () => {
    // Stands for the language task, whose `value` becomes the translation. The empty `text` beside
    // it must not matter.
    const run = vi.fn(async () => ({ text: "", value: { translation: "house", lemma: "dom" } }));
    const onDevice = new OnDeviceTranslator({ run: run as never, resolveModel: () => "tiny" });
    const { service } = createService({ translationService: ON_DEVICE_SERVICE }, { onDevice });
    expect(await service.translate({ ...WORD, text: " dom\n" })).toMatchObject({ translation: "house", lemma: "dom" });
    expect(run).toHaveBeenCalledWith(
      expect.objectContaining({ localOnly: true, selection: { provider: "local", model: "tiny" } }),
    );
    // The same setting without a translator on the device must fail, not fall back to DeepL.
    const none = createService({ translationService: ON_DEVICE_SERVICE });
    await expect(none.service.translate(WORD)).rejects.toThrow("On-device translation is not available here.");
  });
});

describe("what was translated before", () => {
  // Room for two entries, so that a third one pushes one out.
  function createCache(stored: unknown = null, cap = 2) {
    const translate = vi.fn(
      async ({ text }: TranslationRequest): Promise<TranslationResult> => ({
        translation: `${text}!`,
        from: "pl",
        to: "en",
      }),
    );
    const store = {
      document: stored,
      // Reads the current document, and `save` replaces it, so another cache can be started from
      // what this one stored.
      load: () => store.document,
      save: vi.fn((document: object) => Object.assign(store, { document })),
    };
    // A delay of 1 ms lets a test wait for the timer's own save.
    const cache = new TranslationCache({ translate }, { store, cap, debounceMs: 1 });
    const ask = (text: string, sentence?: string) =>
      cache.translate({ text, ...(sentence && { sentence }), from: "pl" });
    return { cache, translate, store, ask };
  }

  // The second "a" is a hit and leaves the order b, a. Then "c" pushes "b" out, and "a" is a hit
  // again, which makes three calls. After that "b" has to be asked for anew, and once more with
  // another sentence, which makes five.
  it("is asked for once, the least used forgotten first", async () => {
    const { translate, ask } = createCache();
    await ask("a");
    await ask("b");
    await ask("a");
    await ask("c");
    await ask("a");
    expect(translate).toHaveBeenCalledTimes(3);
    await ask("b");
    await ask("b", "another sentence");
    expect(translate).toHaveBeenCalledTimes(5);
  });

  it("is there after a restart, saved once for many", async () => {
    const { store, ask, cache } = createCache();
    // On a slow machine, the first would be saved before the second is there.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    // Both translations are in before the one timer fires. Only the timers are faked, as the
    // digest of the key still needs real time.
    await Promise.all([ask("a", "My secret sentence"), ask("b")]).finally(() => {
      vi.runAllTimers();
      vi.useRealTimers();
    });
    expect(store.save).toHaveBeenCalledTimes(1);
    // The sentence is part of the key, but only as a digest.
    expect(JSON.stringify(store.document)).not.toContain("secret");
    const next = createCache(store.document);
    expect(await next.ask("b")).toEqual({ translation: "b!", from: "pl", to: "en" });
    expect(next.translate).not.toHaveBeenCalled();
    // Nothing has changed since the save, so this must not write again.
    await cache.flush();
    expect(store.save).toHaveBeenCalledTimes(1);
  });

  // The second call hangs until `arrive` is called, so its result comes after the clearing.
  it("is forgotten as a whole, with what was still on its way", async () => {
    const { store, ask, cache, translate } = createCache();
    await ask("a");
    let arrive = () => {};
    translate.mockImplementationOnce(async () => {
      await new Promise<void>((resolve) => {
        arrive = resolve;
      });
      return { translation: "late", from: "pl", to: "en" };
    });
    const late = ask("b");
    // By now the request has passed its lookup and holds the old map. Clearing any earlier would
    // not test the late result.
    await vi.waitFor(() => expect(translate).toHaveBeenCalledTimes(2));
    await cache.clear();
    arrive();
    await late;
    // The late result has marked a change, so this saves once more, and the document must still be
    // empty.
    await cache.flush();
    expect(store.document).toEqual({ version: 1, entries: [] });
  });

  it("never holds a failure, nor what another version wrote", async () => {
    // The stored version isn't the one that the cache reads, so its entry must not be used.
    const { translate, ask } = createCache({ version: 9, entries: [{ key: "a", translation: "old" }] });
    // The failure leaves no entry, so the second request asks again and gets "a!".
    translate.mockRejectedValueOnce(new Error("away"));
    await expect(ask("a")).rejects.toThrow("away");
    expect(await ask("a")).toMatchObject({ translation: "a!" });
  });

  it("is saved with the next change after a failure", async () => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const { store, ask, cache } = createCache();
    // Fails once only. Whether the timer or the flush below meets the failure makes no difference
    // to the warning.
    store.save.mockImplementationOnce(() => {
      throw new Error("full");
    });
    await ask("a");
    await cache.flush();
    expect(warn).toHaveBeenCalledWith("[translate] failed to persist translation cache", expect.any(Error));
    await ask("b");
    // The second save comes from the timer, so it has to be waited for. It must hold both entries,
    // the one that failed before and the new one.
    await vi.waitFor(() => expect(store.document).toMatchObject({ entries: [{}, {}] }));
    warn.mockRestore();
  });
});
