import { Compartment, type Extension } from "@codemirror/state";
import { ViewPlugin } from "@codemirror/view";
import type { PropertyPort } from "../kit/contracts/property-port";
import { editorPropertyPort, propertySchemaRevision } from "../kit/state-values";

/** Gives an editor the note's properties, and draws fields anew when what a property is has changed. */
export function propertiesOf(port: PropertyPort | null): Extension {
  if (!port) return [editorPropertyPort.of(null), propertySchemaRevision.of(0)];
  const revision = new Compartment();
  let count = port.schemaRevision();
  return [
    editorPropertyPort.of(port),
    revision.of(propertySchemaRevision.of(count)),
    ViewPlugin.define((view) => {
      let isOpen = true;
      const stop = port.subscribeSchema(() => {
        // Calculated values change without a new revision of the definitions.
        count += 1;
        const next = count;
        // The change may come from a field inside this editor, in the middle of its update.
        queueMicrotask(() => {
          if (isOpen) view.dispatch({ effects: revision.reconfigure(propertySchemaRevision.of(next)) });
        });
      });
      return {
        destroy() {
          isOpen = false;
          stop();
        },
      };
    }),
  ];
}
