/*
 * Lets a person allow or block links that open other apps, by typing a protocol or by changing an
 * answer given earlier. Both ways end in the same function, which saves the decision, says what
 * happened and draws the lists again from what is stored. Typed text is checked first, so that web
 * links and permanently blocked protocols get an explanation instead of a rule. The lists keep no
 * copy of their own between drawings.
 */
import { isPermanentlyBlockedScheme, isWebScheme, readSchemeName } from "../../shared/links/link-schemes";
import {
  type ExternalLinkDecision,
  listLinkSchemes,
  setExternalLinkDecision,
} from "../../ui/editor/kit/external-links";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../../ui/kit/settings/controls";
import { asOwnChange } from "./values";

/** Which links may open other programs: what was answered when one was pressed, and can be changed here. */
export function createDeepLinksSection(): HTMLElement {
  const input = buildElement("input", {
    type: "text",
    class: "settings-input kit-input",
    placeholder: "For example zotero",
    "aria-label": "Deep link protocol",
    spellcheck: "false",
    autocomplete: "off",
    onKeydown: (event) => {
      // While text is being composed with an input method, Enter accepts the composition and must
      // not add half a word.
      if (event.key !== "Enter" || event.isComposing) return;
      event.preventDefault();
      add();
    },
  });
  const policy = buildElement(
    "select",
    { class: "settings-select kit-input", "aria-label": "Deep link policy" },
    buildElement("option", { value: "allow", text: "Allow" }),
    buildElement("option", { value: "block", text: "Block" }),
  );
  const status = createSettingsStatus();
  const lists = buildElement("div", { class: "settings-protocols" });
  // Fills the container once before it is shown; later drawings follow a saved decision.
  showLists();
  const controls = buildElement("div", { class: "settings-add-row" }, input, policy);
  controls.append(createButton({ label: "Add", onClick: add }));
  const row = createSettingsRow(
    "Allow or block them",
    "Links such as zotero://… open another app. Here you allow or block them. What you block counts on all your devices; what you allow, on this one. Dangerous ones are always blocked.",
    controls,
    {
      id: "deep-links",
      keywords: "protocol scheme url external program application allow block trust zotero obsidian",
    },
  );
  return createSettingsSection("Links to other apps", row, status, lists);

  function add(): void {
    const scheme = readSchemeName(input.value);
    if (scheme === "") say("Enter what stands before “://”, such as zotero.");
    else if (isWebScheme(scheme)) say("Web links are always allowed and do not need a saved rule.");
    else if (isPermanentlyBlockedScheme(scheme)) say(`${scheme}:// is always blocked, because it can do harm.`);
    else {
      // The cast holds because the list offers just "allow" and "block". The third decision,
      // "ask", comes from the Remove buttons.
      decide(scheme, policy.value as ExternalLinkDecision);
      input.value = "";
      input.focus();
    }
  }

  function decide(scheme: string, decision: ExternalLinkDecision): void {
    // When asOwnChange returns something falsy, neither the message nor the lists change, so the
    // page doesn't announce a decision that didn't go through.
    if (!asOwnChange(() => setExternalLinkDecision(scheme, decision))) return;
    // "ask" is worded as a removal, because it takes back the saved answer rather than setting a
    // rule.
    say(
      decision === "ask"
        ? `Removed the saved choice for ${scheme}://.`
        : `${scheme}:// links will now be ${decision === "allow" ? "allowed" : "blocked"}.`,
    );
    showLists();
  }

  function say(text: string): void {
    // The status stands outside the lists, so drawing them again doesn't wipe the message.
    status.textContent = text;
  }

  // Reads the protocols afresh and replaces the lists whole, since one decision can take a
  // protocol out of one and put it into another. The two main lists are shown even when empty; the
  // unconfirmed one appears when it has entries, and its "Allow" saves the same decision as the
  // form does.
  function showLists(): void {
    const { allowed, unconfirmed, blocked } = listLinkSchemes();
    lists.replaceChildren(
      createList("Allowed protocols", allowed, "Block", "block"),
      createList("Blocked protocols", blocked, "Allow", "allow"),
      ...(unconfirmed.length > 0
        ? [createList("Allowed in this vault, not yet on this device", unconfirmed, "Allow", "allow")]
        : []),
    );
  }

  // The move button carries the decision that the list's entries don't have yet: "block" among the
  // allowed, "allow" among the others.
  function createList(
    title: string,
    schemes: readonly string[],
    moveLabel: string,
    other: ExternalLinkDecision,
  ): HTMLElement {
    const items = schemes.map((scheme) => {
      const button = (label: string, decision: ExternalLinkDecision) =>
        createButton({
          label,
          kind: "quiet",
          small: true,
          // Saving leads to a new drawing, which replaces this very button along with its row.
          onClick: () => decide(scheme, decision),
          attributes: { "aria-label": `${label} ${scheme}` },
        });
      return buildElement(
        "li",
        { class: "settings-list-item" },
        buildElement("span", { class: "settings-list-name", text: `${scheme}://` }),
        button(moveLabel, other),
        button("Remove", "ask"),
      );
    });
    return buildElement(
      "div",
      null,
      buildElement("h3", { class: "settings-list-title", text: title }),
      items.length > 0
        ? buildElement("ul", { class: "settings-list", "aria-label": title }, items)
        : buildElement("p", { class: "settings-hint", text: "None" }),
    );
  }
}
