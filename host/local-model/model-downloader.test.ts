/*
 * Runs the downloader against scripted answers instead of a network, but with real files in a
 * temporary folder. `download` feeds it the answers in order and records which host and range were
 * asked for and what progress was told. The tables pair the bytes already on disk with those
 * answers, and check the requests made, the error raised and the bytes left behind.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import type { PinnedRequestOptions, PinnedResponse } from "../native-fetch/pinned-request";
import { createHostModelFs } from "./local-model-fs";
import { ModelDownloader, type ModelDownloaderPorts } from "./model-downloader";

/**
 * One byte for each digit, and each digit is its own position: with `0123` on disk, the next byte
 * wanted is number 4.
 */
const FILE = "0123456789";
const URL_ = "https://huggingface.co/m/resolve/c/m.gguf";

let partPath: string;
beforeEach(async () => {
  const folder = await mkdtemp(path.join(os.tmpdir(), "download-"));
  partPath = path.join(folder, "m.gguf.part");
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => rm(folder, { recursive: true, force: true });
});

interface Answer {
  readonly status?: number;
  readonly headers?: Record<string, string>;
  readonly body?: string;
  /** The connection breaks after the body. */
  readonly breaks?: boolean;
}

/** Downloads from a server that gives these answers one after the other. */
function download(answers: readonly Answer[], ports: Partial<ModelDownloaderPorts> = {}, signal?: AbortSignal) {
  const asked: string[] = [];
  const request = async (url: URL, { headers }: PinnedRequestOptions): Promise<PinnedResponse> => {
    // The number of requests so far picks the answer, so this must be read before `asked` grows.
    // Past the last answer comes a plain 200 with no body.
    const { status = 200, headers: answered = {}, body = "", breaks } = answers[asked.length] ?? {};
    asked.push(`${url.host} ${headers?.["Range"] ?? "all"}`);
    // Each letter is a piece of its own, so that progress and cancelling can be checked byte by
    // byte.
    async function* chunks() {
      for (const letter of body) yield Buffer.from(letter);
      if (breaks) throw new Error("reset");
    }
    return { statusCode: status, headers: answered, body: chunks(), discard() {} };
  };
  const downloader = new ModelDownloader({
    fs: createHostModelFs(),
    // A public address, so that the address check passes unless a test brings its own resolver.
    resolveHost: async () => [{ address: "1.1.1.1", family: 4 }],
    request,
    ...ports,
  });
  const progress: number[] = [];
  const done = downloader.download({
    url: URL_,
    partPath,
    expectedSize: FILE.length,
    signal: signal ?? new AbortController().signal,
    onProgress: (bytes) => progress.push(bytes),
  });
  return { done, asked, progress };
}

/**
 * For 4 the range reads `bytes 4-9/10`. The spaces around it check that the header is trimmed.
 * Another `total` stands for a file of a different length.
 */
const rest = (from: number, total = FILE.length): Answer => ({
  status: 206,
  headers: { "content-range": ` bytes ${from}-${FILE.length - 1}/${total} ` },
  body: FILE.slice(from),
});
const redirect = (location: string): Answer => ({ status: 302, headers: { location } });

describe("a download", () => {
  // The columns are the name, the bytes already on disk, the answers, and the requests expected.
  it.each<[string, string, Answer[], string[]]>([
    ["brings a whole file", "", [{ body: FILE }], ["huggingface.co all"]],
    ["goes on where it stopped", "0123", [rest(4)], ["huggingface.co bytes=4-"]],
    ["begins anew when the server does", "0123", [{ body: FILE }], ["huggingface.co bytes=4-"]],
    ["begins anew when there is too much", `${FILE}x`, [{ body: FILE }], ["huggingface.co all"]],
    ["asks nobody when all is there", FILE, [], []],
    [
      "follows to a mirror, with its range",
      "0123",
      [redirect("https://cdn.hf.co/x?signed=1"), rest(4)],
      ["huggingface.co bytes=4-", "cdn.hf.co bytes=4-"],
    ],
  ])("%s", async (_, present, answers, expected) => {
    // With nothing present no file is written, so the downloader also meets a path that doesn't
    // exist.
    if (present) await writeFile(partPath, present);
    const { done, asked } = download(answers);
    expect([await done, await readFile(partPath, "utf8"), asked]).toEqual([FILE.length, FILE, expected]);
  });

  // Five redirects are followed and the sixth fails. The relative address stays on the same host,
  // so the limit is what stops it and not the host check.
  const six = Array.from({ length: 6 }, () => redirect("/again"));
  it.each<[string, string, Answer[], object]>([
    ["a range that starts elsewhere", "0123", [rest(5)], { code: "bad-range", retryable: true }],
    ["a file of another length", "0123", [rest(4, 11)], { code: "bad-range" }],
    ["a range nobody asked for", "", [rest(0)], { code: "bad-range" }],
    ["a range the server doesn't have", "0123", [{ status: 416 }], { code: "bad-range" }],
    ["one byte too many", "", [{ body: `${FILE}x` }], { code: "size-exceeded", retryable: false }],
    ["a larger file announced", "", [{ headers: { "content-length": "11" } }], { code: "size-exceeded" }],
    ["an early end", "", [{ body: "012" }], { code: "incomplete", retryable: true }],
    ["a broken connection", "", [{ body: "012", breaks: true }], { code: "network", retryable: true }],
    ["six redirects", "", six, { code: "redirect-blocked", message: "Too many redirects." }],
    ["a redirect without encryption", "", [redirect("http://hf.co/x")], { message: /unsafe URL/ }],
    ["a redirect to somebody else", "", [redirect("https://nothf.co/x")], { message: /not allowed/ }],
    ["a redirect to nowhere", "", [{ status: 302 }], { code: "http-error", retryable: false }],
    ["a refusal", "", [{ status: 403 }], { code: "http-error", retryable: false, status: 403 }],
    ["an expired mirror", "", [redirect("https://hf.co/x"), { status: 403 }], { retryable: true }],
    ["a server in trouble", "", [{ status: 503 }], { retryable: true }],
  ])("fails with %s, and keeps what has arrived", async (_, present, answers, expected) => {
    if (present) await writeFile(partPath, present);
    // Only the listed fields are compared. A pattern has to be wrapped, because `toMatchObject`
    // would otherwise compare the message with the pattern itself.
    await expect(download(answers).done).rejects.toMatchObject(
      Object.fromEntries(
        Object.entries(expected).map(([key, value]) => [
          key,
          value instanceof RegExp ? expect.stringMatching(value) : value,
        ]),
      ),
    );
    // Some failures come before the file is opened, so a missing file counts as empty.
    const kept = await readFile(partPath, "utf8").catch(() => "");
    // The first check shows that no earlier byte was lost, the second that no wrong byte was
    // added.
    expect([kept.startsWith(present), FILE.startsWith(kept)]).toEqual([true, true]);
  });

  // One blocked address is enough to refuse the host, even though the public one comes first.
  it("never connects to a host that also has an inner address", async () => {
    const resolveHost: ModelDownloaderPorts["resolveHost"] = async () => [
      { address: "1.1.1.1", family: 4 },
      { address: "10.0.0.1", family: 4 },
    ];
    const { done, asked } = download([{ body: FILE }], { resolveHost });
    await expect(done).rejects.toMatchObject({ code: "redirect-blocked" });
    expect(asked).toEqual([]);
  });

  it("stops between two pieces", async () => {
    const controller = new AbortController();
    const { done, progress } = download([{ body: FILE }], {}, controller.signal);
    const push = progress.push.bind(progress);
    // The progress callback looks up `push` at each call, so replacing it here still takes effect:
    // the download is waiting for the disk and has told nothing yet.
    progress.push = (bytes) => {
      if (bytes === 3) controller.abort();
      return push(bytes);
    };
    await expect(done).rejects.toMatchObject({ code: "cancelled", retryable: false });
    // The abort falls after the third byte is written. The fourth piece arrives but is refused
    // before it reaches the file.
    expect(await readFile(partPath, "utf8")).toBe("012");
  });
});
