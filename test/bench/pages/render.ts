import { renderMarkdown } from "../../../ui/editor/kit/preview/render-markdown";

/** A note of about this many characters, with a bit of everything that people write. */
export function longNote(length: number): string {
  const parts: string[] = [];
  for (let number = 1, size = 0; size < length; number++) {
    const part = `## Day ${number}

Walked **${number} miles** along the river and met [[Anna ${number}|Anna]], who _still_ has my copy of \`the book\`. More at https://example.com/walks/${number} #walk

- Bread and ==cheese== from the market
- Two candles
    - the red one

- [ ] Write to Ben
- [x] Mend the bicycle

| Place | Hours |
| --- | ---: |
| Mill | ${number % 7} |

> Rain until noon, then a long light over the fields.

`;
    parts.push(part);
    size += part.length;
  }
  return parts.join("");
}

const element = document.querySelector("main")!;
const note = longNote(1_000_000);

/** How long the first screens, the longest slice and the whole note take, beside its markup ready made. */
async function measureRender() {
  let longest = 0;
  let last = performance.now();
  const channel = new MessageChannel();
  let running = true;
  // Counts how long the page could do nothing else.
  channel.port1.onmessage = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
    if (running) channel.port2.postMessage(null);
  };
  const started = performance.now();
  const done = renderMarkdown(element, note, { dataModule: null, resolveWikilinks: false });
  element.getBoundingClientRect();
  const first = performance.now() - started;
  last = performance.now();
  channel.port2.postMessage(null);
  await done;
  const whole = performance.now() - started;
  running = false;
  const markup = element.innerHTML;
  element.replaceChildren();
  element.getBoundingClientRect();
  const again = performance.now();
  element.innerHTML = markup;
  element.getBoundingClientRect();
  const reference = performance.now() - again;
  return { first, longest, whole, reference };
}

Object.assign(globalThis, { measureRender });
