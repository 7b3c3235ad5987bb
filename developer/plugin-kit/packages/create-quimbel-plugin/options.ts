import path from "node:path";
import { parseArgs } from "node:util";

export const TEMPLATES = ["vanilla", "react", "sandbox", "live"] as const;
export type Template = (typeof TEMPLATES)[number];

export const KIT_VERSION = "1.0.0";

export interface PluginOptions {
  readonly folder: string;
  readonly template: Template;
  /** What the manifest says of the plug-in. */
  readonly id: string;
  readonly name: string;
  readonly api: string | undefined;
  readonly description: string | undefined;
  readonly author: string | undefined;
  /** What the plug-in is to do, for whoever goes on with it. */
  readonly features: readonly string[];
}

const text = { type: "string" } as const;

/** Reads the command line. The name of the project stands for the plug-in's where it has none of its own. */
export function readOptions(args: readonly string[]): PluginOptions {
  const { values, positionals } = parseArgs({
    args: [...args],
    allowPositionals: true,
    options: {
      name: { ...text, short: "n" },
      template: { ...text, short: "t", default: "vanilla" },
      ...{
        "plugin-id": text,
        "plugin-name": text,
        api: text,
        kit: text,
        features: text,
        description: text,
        author: text,
      },
    },
  });
  const [destination, ...others] = positionals;
  if (destination === undefined || others.length > 0) throw new Error("Provide exactly one destination directory.");
  const { template, kit = KIT_VERSION } = values;
  const known = TEMPLATES.find((each) => each === template);
  if (!known) throw new Error(`There is no template "${template}". Choose one of ${TEMPLATES.join(", ")}.`);
  if (kit !== KIT_VERSION) throw new Error(`This kit has the version ${KIT_VERSION}.`);
  const folder = path.resolve(destination);
  const name = values.name ?? path.basename(folder);
  const id = values["plugin-id"] ?? idOf(name);
  return {
    ...{ folder, template: known, id, name: values["plugin-name"] ?? titleOf(name) },
    ...{ api: values.api, description: values.description, author: values.author },
    features: (values.features ?? "").split(",").flatMap((feature) => feature.trim() || []),
  };
}

const idOf = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-+|-+$/g, "");

/** "my-plugin" is called "My plugin"; a name that somebody wrote for people stays. */
const titleOf = (name: string) =>
  /^[a-z0-9-]+$/.test(name) ? (name[0]!.toUpperCase() + name.slice(1)).replaceAll("-", " ") : name;
