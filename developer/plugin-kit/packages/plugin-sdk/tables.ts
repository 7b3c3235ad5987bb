// The application's own reader of tables, for plug-ins that bring some into the vault.

export {
  CsvDecodeError,
  type CsvEncoding,
  CsvParseError,
  type CsvParseOptions,
  type CsvPrefixResult,
  decodeCsvBytes,
  MAX_RAW_CSV_BYTES,
  parseCsv,
  parseCsvPrefix,
} from "../../../../ui/import/csv";
export { type NormalizedTable, normalizeHeaders } from "../../../../ui/import/normalized-table";
export { type CellConversion, convertCell } from "../../../../ui/import/tables/convert-cell";
export {
  type PreparedTable,
  prepareTable,
  TableError,
  type TypedRow,
} from "../../../../ui/import/tables/prepare-table";
export {
  type IdentityType,
  normalizeIdentityScalar,
  parseIdentityScalar,
  sameTabularValue,
  scalarKey,
  type TabularScalar,
  type TabularValue,
} from "../../../../ui/import/tables/values";
export { PROPERTY_AUDIT_LIMITS } from "../../../../ui/records/audit/limits";
export * from "./plan-updates";
