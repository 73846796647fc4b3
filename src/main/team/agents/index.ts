export { claudeAccessDisabled } from './engine-output.ts'
export { abortEngine, type EngineOutcome, type EngineQuestion, runEngine } from './engine-run.ts'
export { CODEX_FALLBACK_NOTICE, engineFailureText } from './engine-texts.ts'
export { type Agents, createAgents } from './subsystem.ts'
