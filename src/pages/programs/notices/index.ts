export { playFinishSound } from './finish/watcher.ts'
