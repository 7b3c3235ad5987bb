// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { CardColorInput } from "./action-icons";

it("tells of a colour that was picked, and of going without one", async () => {
  // React expects this flag wherever `act` is used, and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const onChange = vi.fn();
  const onClear = vi.fn();
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  const show = (isCleared: boolean) =>
    act(() =>
      root.render(
        <CardColorInput
          value="#ffffff"
          aria-label="Colour"
          onChange={(event) => onChange(event.currentTarget.value)}
          onClear={onClear}
          isCleared={isCleared}
        />,
      ),
    );
  await show(true);
  // Held across both renders: the second check also shows that React kept the same input and only
  // changed its attribute.
  const input = place.querySelector("input")!;
  expect(input.hasAttribute("data-color-unset")).toBe(true);
  await show(false);
  expect(input.hasAttribute("data-color-unset")).toBe(false);

  input.click();
  // Searched in the whole document, as the choices need not be inside `place`.
  document.querySelector<HTMLElement>('[data-color="#d64545"]')!.click();
  expect(onChange).toHaveBeenLastCalledWith("#d64545");
  // Found by its exact text, so a new wording of the button breaks this step.
  [...document.querySelectorAll("button")].find((button) => button.textContent === "No colour")!.click();
  expect(onClear).toHaveBeenCalledOnce();
  await act(() => root.unmount());
});
