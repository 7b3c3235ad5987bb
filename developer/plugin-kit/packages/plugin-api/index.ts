import type { PluginErrorCode } from "../../../../ui/records/plugin-api/error-codes";
import type { ContributionRegistrations, PluginActivationApiV1 } from "../../../../ui/records/plugin-api/native-api";

export { PLUGIN_HOST_API_VERSION } from "../../../../ui/records/plugin-api/constants";
export type { ContributionDeclaration as CommandDeclaration } from "../../../../ui/records/plugin-api/contributions";
export { PLUGIN_ERRORS, type PluginErrorCode } from "../../../../ui/records/plugin-api/error-codes";
export type { JobDeclaration } from "../../../../ui/records/plugin-api/jobs";
export {
  LivePluginContractError,
  parseLivePluginContentV1,
} from "../../../../ui/records/plugin-api/live-content";
export { type PluginManifestV2, validatePluginManifestV2 } from "../../../../ui/records/plugin-api/manifest";
export { PLUGIN_MANIFEST_JSON_SCHEMA } from "../../../../ui/records/plugin-api/manifest-schema";
export type {
  Disposable,
  PluginComponent,
  PluginMethods,
  PluginNoteEditor,
} from "../../../../ui/records/plugin-api/method-types";
export type {
  PluginAssetDto,
  PluginJobReason,
  PluginJobRunContext,
  PluginNetworkRequestDto,
  PluginNetworkResponseDto,
  PluginNotePropertiesDto,
  PluginPropertyMutationResult,
  PluginPropertyValueLookupPage,
  PluginSearchPageDto,
} from "../../../../ui/records/plugin-api/method-values";
export { PLUGIN_METHODS } from "../../../../ui/records/plugin-api/methods";
export type {
  EditorExtensionContext,
  EditorExtensionModules,
  NativePluginModule,
  NoteActionOptions,
  NoteActionTarget,
  PluginActivationApiV1,
  PluginStorageApi,
  PluginViewContext as NativePluginViewContext,
  PluginViewInstance,
} from "../../../../ui/records/plugin-api/native-api";
export { validateInstalledPluginPayload } from "../../../../ui/records/plugin-api/payload";
export type { JsonValue } from "../../../../ui/records/plugin-api/shapes";

/** What the registries of a native plug-in take: the declaration of the manifest, with its code. */
export type EditorExtension = ContributionRegistrations["editorExtensions"];
export type NoteAction = ContributionRegistrations["noteActions"];
export type MarkdownBlock = ContributionRegistrations["markdownBlocks"];
export type FileViewer = ContributionRegistrations["fileViewers"];
export type SearchPresentation = ContributionRegistrations["searchPresentations"];

/** What a refused call throws, whatever calls it. `METHODS.md` lists the codes. */
export interface PluginApiError extends Error {
  readonly code: PluginErrorCode;
  /** Whether the same may work later. */
  readonly retryable: boolean;
}

/**
 * The application as a native plug-in sees it whose manifest asks for everything that it uses. What it didn't ask for is
 * absent at run time: `PluginActivationApiV1` tells of each member whether that can happen.
 */
export type NativePluginApiV1 = Required<PluginActivationApiV1>;
export type * from "./live";
