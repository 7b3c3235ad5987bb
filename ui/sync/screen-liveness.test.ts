import { expect, it } from "vitest";
import { ScreenLiveness } from "./screen-liveness";

it("keeps a phone's screen on while changes of other devices come in, and only while somebody can see it", async () => {
  const outcomes: string[] = [];
  const page = Object.assign(new EventTarget(), { hidden: false });
  let isRefused = true;
  const screen = new ScreenLiveness({
    enabled: true,
    port: {
      async setEnabled({ enabled }) {
        const isDone = !isRefused;
        isRefused = false;
        return { enabled: isDone ? enabled : !enabled };
      },
    },
    visibility: page as unknown as Document,
    onOutcome: (...outcome) => void outcomes.push(outcome.join(" ")),
  });
  const look = async (hidden: boolean) => {
    page.hidden = hidden;
    page.dispatchEvent(new Event("visibilitychange"));
    await new Promise((resolve) => setTimeout(resolve));
  };
  const catchUp = { kind: "syncing", pendingLocal: 0, pendingRemote: 20 } as const;
  await screen.status({ kind: "online" });
  await screen.status(catchUp);
  await screen.status(catchUp);
  await look(true);
  await look(false);
  await screen.status({ kind: "online" });
  await screen.status(catchUp);
  await screen.destroy();
  await screen.status(catchUp);
  expect(outcomes).toEqual([
    "acquire failed remote-catch-up",
    "acquire applied remote-catch-up",
    "release applied hidden",
    "acquire applied remote-catch-up",
    "release applied online",
    "acquire applied remote-catch-up",
    "release applied teardown",
  ]);
});
