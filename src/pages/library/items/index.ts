export { Discovery } from './discovery/index.ts'
