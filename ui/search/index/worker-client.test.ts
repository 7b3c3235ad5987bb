import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MESSAGE_BYTES, SEARCH_BATCH_SIZE, SEARCH_TIME_LIMIT_MS } from "./limits";
import type { SearchWorkerReply, SearchWorkerRequest } from "./worker/protocol";
import { SearchWorkerClient } from "./worker-client";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Answer = (request: SearchWorkerRequest) => readonly Partial<Record<"result" | "error" | "hits", unknown>>[];

function openClient(answer: Answer = () => [{ result: null }]) {
  const workers: { terminate: () => void; onerror: unknown }[] = [];
  const requests: string[] = [];
  const control = { answer };
  const clearStorage = vi.fn(async () => {});
  const client = new SearchWorkerClient("vault", "personal", {
    clearStorage,
    createWorker() {
      const worker = {
        onmessage: null as ((event: MessageEvent<SearchWorkerReply>) => void) | null,
        onerror: null,
        terminate: vi.fn(),
        postMessage(request: SearchWorkerRequest) {
          const { rows } = request.args as { rows?: readonly unknown[] };
          requests.push(rows ? `${request.method} ${rows.length}` : request.method);
          for (const reply of control.answer(request)) {
            const data = { id: request.id, ...reply } as SearchWorkerReply;
            queueMicrotask(() => worker.onmessage?.({ data } as MessageEvent<SearchWorkerReply>));
          }
        },
      };
      workers.push(worker);
      return worker as never;
    },
  });
  return { client, workers, requests, control, clearStorage };
}

const rows = (count: number) => Array.from({ length: count }, (_, at) => ({ id: `n${at}`, revision: "1" }));

it("sends the candidates in parts, and not again for the next search among them", async () => {
  const hit = { noteId: "n1", rank: 0, snippet: "" };
  const { client, requests } = openClient(({ method }) =>
    method === "query" ? [{ hits: [hit] }, { result: [hit] }] : [{ result: null }],
  );
  const all = rows(SEARCH_BATCH_SIZE + 1);
  expect(await client.query('"a"', all)).toEqual([hit, hit]);
  await client.query('"b"', all);
  await client.query('"b"', []);
  expect(requests).toEqual([
    "open",
    `candidates ${SEARCH_BATCH_SIZE}`,
    "candidates 1",
    "query",
    "query",
    "candidates 0",
    "query",
  ]);
});

it("sends long texts in small messages, and afterwards only the candidates that differ", async () => {
  const sent: SearchWorkerRequest[] = [];
  const { client } = openClient((request) => {
    sent.push(structuredClone(request));
    return [{ result: null }];
  });
  const all = rows(3 * SEARCH_BATCH_SIZE);
  await client.query('"a"', all);
  sent.length = 0;
  const written = rows(3).map(({ id }) => ({ id, revision: "2" }));
  const documents = written.map((row) => ({ ...row, title: "", content: "x".repeat(MESSAGE_BYTES / 4), tags: [] }));
  await client.apply(documents, ["n3"]);
  await client.query('"a"', [...written, ...all.slice(5)]);
  expect(sent.map(({ method, args }) => [method, args])).toEqual([
    ["stage", { documents: documents.slice(0, 2) }],
    ["apply", { documents: documents.slice(2), removed: ["n3"] }],
    ["candidates", { rows: written, reset: false, dropped: ["n4"] }],
    ["query", { expression: '"a"' }],
  ]);
});

it("drops the answer to a search that was called off, and goes on with the same worker", async () => {
  const { client, workers } = openClient();
  const stop = new AbortController();
  const searching = client.query('"a"', [], stop.signal);
  stop.abort();
  await expect(searching).rejects.toMatchObject({ name: "AbortError" });
  expect(await client.query('"b"', [])).toEqual([]);
  expect([workers.length, workers[0]?.terminate]).toEqual([1, expect.any(Function)]);
  expect(workers[0]?.terminate).not.toHaveBeenCalled();
});

it("opens the same store again after a worker that hangs, crashes or can't write", async () => {
  const { client, workers, requests, control, clearStorage } = openClient();
  await client.manifest("");
  control.answer = ({ method }) => (method === "open" ? [{ result: null }] : []);
  const hanging = expect(client.manifest("")).rejects.toMatchObject({ code: "search-worker-stopped" });
  await vi.advanceTimersByTimeAsync(SEARCH_TIME_LIMIT_MS);
  await hanging;
  control.answer = () => [{ result: [] }];
  expect(await client.manifest("")).toEqual([]);
  (workers[1]!.onerror as () => void)();
  expect(await client.manifest("")).toEqual([]);
  control.answer = ({ method }) => [method === "apply" ? { error: "search-worker-stopped" } : { result: [] }];
  await expect(client.apply([], ["a"])).rejects.toMatchObject({ code: "search-worker-stopped" });
  expect(await client.manifest("")).toEqual([]);
  expect([workers.length, requests.filter((name) => name === "open").length]).toEqual([4, 4]);
  expect(clearStorage).not.toHaveBeenCalled();
});

it("ends a worker that has nothing to do, but never between two steps of one change", async () => {
  const { client, workers, control } = openClient();
  const rest = () => (workers.at(-1) as { onmessage?: (event: object) => void }).onmessage?.({ data: { idle: true } });
  await client.manifest("");
  control.answer = ({ method }) => {
    if (method === "stage") rest();
    return [{ result: null }];
  };
  const document = { id: "n1", revision: "1", title: "", content: "x".repeat(MESSAGE_BYTES), tags: [] };
  const applied = client.apply([document, document], []);
  await vi.runAllTimersAsync();
  await applied;
  expect(workers).toHaveLength(1);
  rest();
  expect(workers[0]!.terminate).toHaveBeenCalled();
  expect(await client.query('"a"', rows(1))).toEqual([]);
  expect(workers).toHaveLength(2);
});

it("deletes the files of a store that can't be emptied", async () => {
  const { client, workers, clearStorage } = openClient(({ method }) =>
    method === "clear" ? [{ error: "search-worker-stopped" }] : [{ result: null }],
  );
  await client.clear();
  expect(clearStorage).toHaveBeenCalledWith("vault", "personal");
  expect(workers).toHaveLength(2);
  client.dispose();
  await expect(client.clear()).rejects.toMatchObject({ code: "search-disposed" });
});
