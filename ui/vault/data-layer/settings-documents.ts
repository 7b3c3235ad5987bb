export { settingsOperations } from "./settings/settings-documents";
