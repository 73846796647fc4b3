export { decodeValue, encodeValue } from './codec.ts'
export type { BridgeTransport, MainFrame, PageFrame, Question } from './frames.ts'
export { installBridge } from './main.ts'
export type { PathInfo } from './signatures/desktop.ts'
export type {
  BackgroundItem,
  DetectedEngine,
  LoadedState,
  PageScale,
  PictureAnswer,
  ProfileCopy,
  ProfilesSnapshot,
  ProfileView,
  ProgramCheck,
  Result,
  SettingsChange,
  SoundItem,
} from './signatures/stored.ts'
export { bridgeTable } from './table/index.ts'
export type { Handlers, Yelto } from './types.ts'
