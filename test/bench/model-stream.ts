/*
 * Times sendAnthropic on an answer of 50,000 text pieces served from memory, beside a plain loop
 * that splits and parses the same bytes. The events are encoded once, and each run gets a fresh
 * stream over them from respond. For our side the global fetch is swapped for one that returns
 * such a stream, so no network takes part.
 */
import { sendAnthropic } from "../../ui/ai/selected-model/clients/anthropic";
import type { Bench } from "./bench";

const PIECES = 50_000;
const CHUNK = 16 * 1024;

/** An answer that streams in many pieces, beside nothing but reading and parsing the same bytes. */
export default async function measure(bench: Bench): Promise<void> {
  const piece = { type: "content_block_delta", index: 0, delta: { type: "text_delta", text: "a few " } };
  const events = [
    { type: "content_block_start", index: 0, content_block: { type: "text", text: "" } },
    ...Array<object>(PIECES).fill(piece),
    { type: "content_block_stop", index: 0 },
  ];
  const bytes = new TextEncoder().encode(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""));
  const respond = () => {
    let sent = 0;
    const pull = (controller: ReadableStreamDefaultController<Uint8Array>) => {
      if (sent >= bytes.length) return controller.close();
      controller.enqueue(bytes.slice(sent, sent + CHUNK));
      sent += CHUNK;
    };
    return new Response(new ReadableStream({ pull }));
  };

  const readBare = async () => {
    const reader = respond().body!.getReader();
    const decoder = new TextDecoder();
    let rest = "";
    for (let { value, done } = await reader.read(); !done; { value, done } = await reader.read()) {
      const parts = (rest + decoder.decode(value, { stream: true })).split("\n\n");
      // A chunk can end in the middle of an event, so the last part waits for the next chunk.
      // After a complete event it is an empty string.
      rest = parts.pop()!;
      for (const part of parts) JSON.parse(part.slice(6));
    }
  };
  const reference = await bench.median(readBare, 9);

  const realFetch = globalThis.fetch;
  globalThis.fetch = async () => respond();
  try {
    let heard = 0;
    const request = { model: "m", apiKey: "k", messages: [], onDelta: () => void heard++ };
    const ours = await bench.median(() => sendAnthropic(request), 9);
    // The count runs on through the whole median: 9 is asked for, yet the total must be 500,000,
    // so the work has to run ten times.
    if (heard !== PIECES * 10) throw new Error(`Heard ${heard} pieces.`);
    bench.row(`a model's answer in ${PIECES} pieces`, ours, reference);
  } finally {
    globalThis.fetch = realFetch;
  }
}
