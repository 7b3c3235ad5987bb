import { isPlainObject } from "../../../../shared/json/values";
import { pluginError } from "../errors";

// Native code passes what it likes, and learns here what is wrong with it.

export function refuseIf(isWrong: boolean, message: string): void {
  if (isWrong) throw pluginError("invalid-input", message);
}

/** Refuses anything but an element to draw in, and an object with no other members than these. */
export function checkMount(container: unknown, options: unknown, members: readonly string[], name: string): void {
  refuseIf(!(container instanceof HTMLElement), `${name} needs an element to stand in.`);
  refuseIf(!hasOnly(options, members), `${name} mount options are invalid.`);
}

export function hasOnly(options: unknown, members: readonly string[]): boolean {
  return isPlainObject(options) && Object.keys(options).every((name) => members.includes(name));
}
