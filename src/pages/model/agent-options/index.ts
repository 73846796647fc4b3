export { refreshModels, useModelCatalogs, useModelStore } from './catalogs.ts'
export { EFFORTS, effortIndex, effortsFor, modelLabel, PERMISSION_MODES, permissionModeLabel } from './tables.ts'
