export { installScrcpy, startAdb } from './adb.ts'
export { makeFilm } from './film.ts'
export { TestPhone } from './phone.ts'
export { uiDump } from './ui.ts'
