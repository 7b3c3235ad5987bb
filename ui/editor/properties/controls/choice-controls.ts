/*
 * Builds the controls for properties whose value is chosen: a native select with a color dot, a
 * picker for lists, and a checkbox. A choice goes out through `onChange`, while `update` shows a
 * value from outside without calling it. The select can hold a choice back for a moment, so its
 * handlers share a pending flag and a timer, and whatever ends the wait goes through `commit`. The
 * other two hold nothing back here.
 */
import { buildElement } from "../../../kit/build-element";
import { ownValue } from "../../../note/properties/plain-data";
import { isChecked } from "../../../note/yes-no";
import { ListPropertyPicker } from "../list-property-picker";
import { optionLabel } from "../option-label";
import { type CreateControl, textOf } from "./control";

/** Letters typed within this time search for one word. */
const WORD_MS = 700;

export const createSelectControl: CreateControl = ({ container, field, value, onChange, name }) => {
  const { options = [], optionGroups = [], optionLabels, optionColors } = field;
  const dot = buildElement("span", { class: "prop-select-color-dot", "aria-hidden": "true" });
  const select = buildElement("select", {
    class: "prop-select",
    "aria-label": name,
    // Only marks the choice as pending; `commit` hands it over, at once or when the timer runs
    // out. The flag has to be set first, because `commit` does nothing without it.
    onChange: () => {
      showColor();
      isPending = true;
      if (isPassing) typing = setTimeout(commit, WORD_MS);
      else commit();
    },
    onBlur: commit,
    // The keydown comes before the change it causes, so `isPassing` is already right when
    // `onChange` reads it. In a closed type list "d" or "ArrowDown" makes the choice wait; "Enter"
    // and "Tab" don't match.
    onKeydown: ({ key, altKey }) => {
      clearTimeout(typing);
      if (key === "Enter") commit();
      // A closed list takes every choice that a word or an arrow passes. A note's type draws all of its fields anew.
      isPassing = field.key === "type" && !altKey && /^(?:\S|Arrow\w+)$/u.test(key);
      // Another key restarts the wait even if it selects nothing new: a choice made at 0 ms with a
      // further key at 300 ms goes out at about 1000 ms.
      if (isPending) typing = setTimeout(commit, WORD_MS);
    },
    // Without this, a choice by pointer would still wait because of the last key.
    onPointerdown: () => {
      isPassing = false;
    },
  });
  let typing: ReturnType<typeof setTimeout> | undefined;
  let isPassing = false;
  let isPending = false;
  // Blur, Enter, the timer and `destroy` may all call this, in any order: the flag lets one choice
  // out once. It is cleared before `onChange`, so an `update` from in there is shown.
  function commit(): void {
    clearTimeout(typing);
    if (!isPending) return;
    isPending = false;
    onChange(select.value);
  }
  const build = (option: string) => buildElement("option", { value: option, text: optionLabel(option, optionLabels) });
  // Groups win: `options` is ignored as soon as there is one group.
  select.append(
    ...(optionGroups.length > 0
      ? optionGroups.map((group) => buildElement("optgroup", { label: group.label }, group.options.map(build)))
      : options.map(build)),
  );
  const wrap = buildElement("div", { class: "prop-select-wrap" }, dot, select);
  container.append(wrap);
  show(value);

  function show(next: unknown): void {
    const text = textOf(next);
    // A value from another program is shown, too: choosing nothing must not change it.
    const isKnown = [...select.options].some((option) => option.value === text);
    // A select can't take a value that has no option. This also covers an unset property: its text
    // is "", so an empty option is added unless the field has one.
    if (!isKnown) select.append(build(text));
    select.value = text;
    // Setting `value` from code fires no change event, so the dot has to be drawn here.
    showColor();
  }

  function showColor(): void {
    const background = ownValue(optionColors, select.value)?.bg;
    dot.hidden = !background;
    dot.style.background = background ?? "";
  }

  return {
    commit,
    update(next) {
      // A value that arrives during the wait is dropped, or it would replace the choice that
      // `commit` is about to read from the select.
      if (!isPending) show(next);
    },
    focus: () => select.focus(),
    destroy() {
      // Hands over a waiting choice while the select still has it, and stops the timer.
      commit();
      wrap.remove();
    },
  };
};

export const createListSelectControl: CreateControl = ({ container, field, value, onChange, options, name }) => {
  const { optionLabels, optionColors, optionIcons, onAddOption } = field;
  const picker = new ListPropertyPicker({
    value: textOf(value),
    options: field.options ?? [],
    ...(optionLabels && { optionLabels }),
    ...(optionColors && { optionColors }),
    ...(optionIcons && { optionIcons }),
    ...(onAddOption && { onAddOption }),
    allowNewOptions: field.allowNewOptions === true,
    ariaLabel: name,
    onChange,
    onCancel: () => options.onCancel?.(),
  });
  container.append(picker.el);
  return {
    update: (next) => picker.update(textOf(next)),
    focus: () => picker.input.focus(),
    destroy() {
      picker.destroy();
      picker.el.remove();
    },
  };
};

export const createCheckboxControl: CreateControl = ({ container, value, onChange, name }) => {
  const input = buildElement("input", {
    type: "checkbox",
    "aria-label": name,
    // Hands over a boolean, whatever form the stored value had.
    onChange: () => onChange(input.checked),
  });
  input.checked = isChecked(value);
  const toggle = buildElement(
    "label",
    { class: "prop-toggle" },
    input,
    buildElement("span", { class: "prop-toggle-track" }),
  );
  container.append(toggle);
  return {
    update(next) {
      input.checked = isChecked(next);
    },
    focus: () => input.focus(),
    destroy: () => toggle.remove(),
  };
};
