import { expect, it, onTestFinished, vi } from "vitest";
import { bootstrapSandboxPlugin } from "./sandbox";

it("tells the application of a page that can't begin", async () => {
  const { port1: port } = new MessageChannel();
  onTestFinished(() => port.close());
  const failed = vi.fn();
  const context = { role: { kind: "view" }, initialState: null } as const;
  const activate = () => Promise.reject(new Error("No element to draw in"));
  const starting = bootstrapSandboxPlugin({ port, context, resources: {}, failed }, activate);
  await expect(starting).rejects.toThrow("No element to draw in");
  expect(failed).toHaveBeenCalledOnce();
});
