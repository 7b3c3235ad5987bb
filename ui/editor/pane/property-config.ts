import type { BuiltinPropertyConfig, PropertyDefinition } from "../../note/properties/definition";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";

/** A property to change, or what a new one may be. */
export type PropertyConfigOptions =
  | {
      readonly key: string;
      readonly def: PropertyDefinition | BuiltinPropertyConfig;
      readonly builtin: boolean;
    }
  | {
      readonly initialName?: string;
      /** Built-in properties that may be chosen instead. */
      readonly builtins?: readonly { readonly key: string; readonly def: PropertyFieldSpec }[];
      readonly allowedTypes?: readonly string[];
    };

export interface ConfiguredProperty {
  readonly name: string;
  readonly def: PropertyDefinition;
  readonly builtin?: boolean;
  /** To call once the definition is stored: lets notes follow what was renamed. */
  readonly afterStoring?: () => Promise<void>;
}

/** Null when the person changed their mind. */
export type OpenPropertyConfigPanel = (
  existingKeys: ReadonlySet<string>,
  options: PropertyConfigOptions,
) => Promise<ConfiguredProperty | null>;
