export { createEngineDetection, type EngineDetection } from './detection.ts'
