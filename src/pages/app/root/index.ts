export { MainApp } from './main-app.tsx'
export type { Layer, MainView, PagePart } from './page-part.ts'
