export { Icon, type IconProps } from './icon.tsx'
export { type IconName, PATHS } from './paths.tsx'
