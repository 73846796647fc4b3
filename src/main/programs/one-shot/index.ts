export { claudeAccessDisabled } from './output.ts'
export { abortEngine, type EngineOutcome, type EngineQuestion, runEngine } from './run.ts'
export { CODEX_FALLBACK_NOTICE, engineFailureText } from './texts.ts'
