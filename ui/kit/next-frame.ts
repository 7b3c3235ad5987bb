import { nextTurn } from "../../shared/fs/next-turn";

/** For what nobody sees at once: settles when the next frame is on the screen, and the window is free again. */
export async function afterNextFrame(): Promise<void> {
  await new Promise(requestAnimationFrame);
  await nextTurn();
}
