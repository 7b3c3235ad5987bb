import { StateEffect, StateField } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { TextRange } from "./contracts/view-modes";

/** A piece of text that can be found again after the document changed. */
export interface TrackedRange {
  /** Where it stands now; null once it is deleted. */
  read(): TextRange | null;
  release(): void;
}

const follow = StateEffect.define<{ readonly key: object; readonly range: TextRange | null }>();

const followed = StateField.define<ReadonlyMap<object, TextRange>>({
  create: () => new Map(),
  update(ranges, { docChanged, changes, effects }) {
    let next = ranges;
    if (docChanged && ranges.size > 0) {
      next = new Map(
        Array.from(ranges, ([key, { from, to }]) => {
          // What is typed on at a place in the text comes behind it.
          const start = changes.mapPos(from, from === to ? -1 : 1);
          return [key, { from: start, to: from === to ? start : Math.max(start, changes.mapPos(to, -1)) }];
        }),
      );
    }
    for (const effect of effects) {
      if (!effect.is(follow)) continue;
      const changed = new Map(next);
      if (effect.value.range) changed.set(effect.value.key, effect.value.range);
      else changed.delete(effect.value.key);
      next = changed;
    }
    return next;
  },
});

/** Follows a range through all changes, for work that goes on after a dialog or a write. */
export function trackRange(view: EditorView, { from, to }: TextRange): TrackedRange {
  const key = {};
  if (!view.state.field(followed, false)) view.dispatch({ effects: StateEffect.appendConfig.of(followed) });
  view.dispatch({ effects: follow.of({ key, range: { from, to } }) });
  return {
    read() {
      const range = view.state.field(followed, false)?.get(key);
      return range && (from === to || range.from < range.to) ? range : null;
    },
    release: () => view.dispatch({ effects: follow.of({ key, range: null }) }),
  };
}
