import { buildElement } from "../../kit/build-element";
import type { PropertyDefinition } from "../../note/properties/definition";
import { propertyKindOf } from "../../note/properties/kinds";
import { pixelsOf } from "../../note/properties/list-options";

export interface BooleanImageSize {
  readonly width: number;
  readonly height: number;
}

export interface BooleanImageConfig {
  readonly trueImage: string;
  readonly falseImage: string;
  readonly size: BooleanImageSize;
}

const DEFAULT_SIZE = 24;

/** The pictures in which a checkbox property shows its value, or null when it shows a plain checkbox. */
export function booleanImageConfigOf(definition: PropertyDefinition | null | undefined): BooleanImageConfig | null {
  if (!definition || propertyKindOf(definition).conditions !== "checkbox") return null;
  const pathOf = (value: unknown) => (typeof value === "string" ? value.trim() : "");
  const trueImage = pathOf(definition.trueImage);
  const falseImage = pathOf(definition.falseImage);
  if (!trueImage && !falseImage) return null;
  const size = {
    width: pixelsOf(definition.imageWidth) ?? DEFAULT_SIZE,
    height: pixelsOf(definition.imageHeight) ?? DEFAULT_SIZE,
  };
  return { trueImage, falseImage, size };
}

/** The picture that shows the value, or null when only the other value has one. */
export function booleanImageForValue(definition: PropertyDefinition | null | undefined, value: boolean): string | null {
  const config = booleanImageConfigOf(definition);
  return (value ? config?.trueImage : config?.falseImage) || null;
}

export interface BooleanImageToggleOptions {
  readonly dataApi?: { getBooleanPropertyImageUrl?(path: string): Promise<string | null | undefined> } | null;
  readonly size?: BooleanImageSize;
  readonly label?: string;
  /** Hears the other value. The owner draws the toggle anew once that is written. */
  readonly onToggle?: ((value: boolean) => void) | null;
}

/** Shows a checkbox value as its picture, and lets a press change it. Null when the value has none. */
export function renderBooleanImageToggle(
  container: HTMLElement,
  value: boolean,
  definition: PropertyDefinition | null | undefined,
  options: BooleanImageToggleOptions = {},
): (() => void) | null {
  const path = booleanImageForValue(definition, value);
  if (!path) return null;
  const { label = "Boolean value", onToggle, dataApi } = options;
  const { width, height } = options.size ?? booleanImageConfigOf(definition)!.size;
  const image = buildElement("img", {
    class: "quimbel-boolean-value-image",
    alt: `${label}: ${value}`,
    width,
    height,
    decoding: "async",
    loading: "lazy",
    style: `width: ${width}px; height: ${height}px; object-fit: contain`,
  });
  const button = buildElement(
    "button",
    {
      type: "button",
      class: "quimbel-boolean-image-toggle",
      "aria-label": `${label}: ${value}. Toggle value`,
      disabled: !onToggle,
      onClick: (event) => {
        event.preventDefault();
        event.stopPropagation();
        onToggle?.(!value);
      },
    },
    image,
  );
  container.append(button);
  let isDisposed = false;
  void showImage();

  async function showImage(): Promise<void> {
    try {
      const url = await dataApi?.getBooleanPropertyImageUrl?.(path!);
      if (url && !isDisposed) image.src = url;
    } catch {
      // The empty box still tells the value by its name, and can be pressed.
    }
  }

  return () => {
    isDisposed = true;
    button.remove();
  };
}
