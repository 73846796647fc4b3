export { EngineLogo, isLogo, letterMark } from './engine-logo.tsx'
export { Icon } from './icon.tsx'
export { Logo } from './logo.tsx'
export { type IconName, PATHS } from './paths.tsx'
