export { type RootView, startPage } from './start.tsx'
