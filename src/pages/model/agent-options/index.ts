export { refreshModels, useModelCatalogs, useModelStore } from './catalogs.ts'
export {
  EFFORTS,
  effortIndex,
  effortsFor,
  modelLabel,
  permissionModeLabel,
  permissionModesFor,
} from './tables.ts'
