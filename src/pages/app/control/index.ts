export { installControlBridge } from './control-bridge.ts'
export { show } from './places.ts'
