export { installControlBridge } from './control-bridge.ts'
