export { ShotOverlay as View } from './overlay/shot-overlay.tsx'
