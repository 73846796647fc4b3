export { BUNDLED_CATALOG } from './catalog.ts'
