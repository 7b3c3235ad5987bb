import { useEffect, useState } from "react";

/** A card costs as much as a small page, and a board may show hundreds when it opens. */
const CARDS_PER_FRAME = 30;

const waiting = new Set<() => void>();
let left = CARDS_PER_FRAME;
let isScheduled = false;

/** Whether a card may draw what is on it. Where many come into view at once, they take turns over the next frames. */
export function useDrawingTurn(): boolean {
  const [hasTurn, setTurn] = useState(takeTurn);
  useEffect(() => {
    if (hasTurn) return;
    const begin = () => setTurn(true);
    waiting.add(begin);
    schedule();
    return () => void waiting.delete(begin);
  }, [hasTurn]);
  return hasTurn;
}

function takeTurn(): boolean {
  schedule();
  if (left === 0) return false;
  left -= 1;
  return true;
}

function schedule(): void {
  if (isScheduled) return;
  isScheduled = true;
  requestAnimationFrame(beginFrame);
}

function beginFrame(): void {
  const next = [...waiting].slice(0, CARDS_PER_FRAME);
  left = CARDS_PER_FRAME - next.length;
  isScheduled = false;
  if (next.length > 0) schedule();
  for (const begin of next) {
    waiting.delete(begin);
    begin();
  }
}
