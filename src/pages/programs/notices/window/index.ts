export { NotifyOverlay as View } from './notify-overlay.tsx'
