export { Discovery } from './discovery.tsx'
