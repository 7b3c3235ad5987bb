/*
 * Offers the models of all providers in one select, grouped by provider, and turns a choice back
 * into a provider and a model id. The two travel through the DOM as one text, "provider:model",
 * which show writes and readModelValue takes apart, so both must keep to that form.
 */
import { getAiModel, listAiProviders } from "../../ui/ai/selected-model";
import { buildElement } from "../../ui/kit/build-element";
import type { ModelSelection } from "../../ui/records/ai/providers";

/** Chooses a model among those of all providers. */
export class ModelPicker {
  readonly element = buildElement("select", {
    class: "kit-input ai-model",
    "aria-label": "Model",
    onChange: () => this.onChoose(readModelValue(this.element.value)),
  });

  constructor(private readonly onChoose: (selection: ModelSelection) => void) {}

  show(selection: ModelSelection): void {
    const groups = listAiProviders()
      .filter(({ models }) => models.length > 0)
      .map(({ id, label, models }) =>
        buildElement(
          "optgroup",
          { label },
          models.map((model) => buildElement("option", { value: `${id}:${model.id}`, text: model.label })),
        ),
      );
    const isThere = getAiModel(selection.provider, selection.model) !== null;
    const none = buildElement("option", { value: "", text: "No model", disabled: true });
    // The options must be there before the value is set, since a select takes only a value that
    // one of its options has.
    this.element.replaceChildren(...(isThere ? [] : [none]), ...groups);
    this.element.value = isThere ? `${selection.provider}:${selection.model}` : "";
    this.element.title = isThere ? modelLabel(selection) : "Choose a model";
  }
}

/** Ids of models may hold further colons. */
export function readModelValue(value: string): ModelSelection {
  // The first colon alone divides: "a:b:c" gives provider "a" and model "b:c". So the id of a
  // provider must not hold one.
  const at = value.indexOf(":");
  return { provider: value.slice(0, at), model: value.slice(at + 1) };
}

export function modelLabel({ provider, model }: ModelSelection): string {
  return getAiModel(provider, model)?.label ?? model;
}
