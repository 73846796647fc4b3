export { installControlBridge } from '#pages/app/control'
export { MainApp as View } from './main-app.tsx'
