export { steersPrograms } from './install/steering.ts'
export { ownVariable } from './install/variables.ts'
export { buildMcpJson, secretEnv } from './recipe.ts'
export { createLibrary, type Library } from './subsystem.ts'
