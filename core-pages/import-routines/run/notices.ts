/*
 * Turns the `error` and `invalidation` texts of a run into alert boxes for the page. An empty text
 * gives null instead of an element, so callers can put the result straight among their children;
 * no state is kept between draws.
 */
import { buildElement, type ElementChild } from "../../../ui/kit/build-element";
import { createIcon } from "../../../ui/kit/icons";
import type { ImportRun } from "./import-run";

/** What went wrong last. */
export function createRunError({ error }: ImportRun): ElementChild {
  return error === ""
    ? null
    : buildElement("p", { class: "kit-notice kit-notice--danger", role: "alert", text: error });
}

/** Why the preview may not be applied any more. */
export function createInvalidation({ invalidation }: ImportRun, heading: string): ElementChild {
  if (invalidation === "") return null;
  return buildElement(
    "div",
    { class: "kit-notice kit-notice--warning", role: "alert" },
    createIcon("warning"),
    buildElement("div", null, buildElement("strong", { text: heading }), buildElement("p", { text: invalidation })),
  );
}
