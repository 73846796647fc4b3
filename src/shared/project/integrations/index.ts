export * from './integrations.ts'
