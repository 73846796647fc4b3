export { refreshModels, useModelCatalogs, useModelStore } from './catalogs.ts'
export {
  accessTexts,
  EFFORTS,
  effortIndex,
  effortsFor,
  modelLabel,
  permissionModeLabel,
  permissionModesFor,
} from './tables.ts'
