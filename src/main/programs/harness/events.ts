import type { AgentStatusEvent, AttentionItem, HarnessId } from '#shared/programs/harness'
import type { ClaudeHookPost } from './claude-hooks.ts'

/** How a turn ended that brought no answer: `stopped` by the human, `lost` with its program, `failed`, or without a word. */
export type TurnEnd = 'stopped' | 'lost' | 'failed' | 'silent'

/** What the agents in panes do. */
export interface HarnessEvents {
  /** The pane's status changed, or its agent finished an answer. */
  status: [record: AgentStatusEvent, harness: HarnessId | undefined]
  /** Follows the `status` of a finished answer, with its whole text. `startedAt`: of answers read from the screen. */
  answered: [paneId: string, text: string, endedAt: number, startedAt?: number]
  /**
   * The pane's turn has ended without an answer, and nobody continues it. That of a program which reports nothing only turns
   * the `status` to idle.
   */
  unanswered: [paneId: string, end: TurnEnd]
  /** Codex has begun a turn in the pane: for a prompt, or by itself for a goal, with which it also goes on after a restart. */
  turnBegan: [paneId: string]
  /** A pane or chat waits for the human, or has news for him. `isNews`: it did not wait before. */
  attention: [item: AttentionItem, isNews: boolean]
  /** The pane or chat needs the human no more, for whatever it did before. */
  goesOn: [kind: AttentionItem['kind'], refId: string]
  /** A hook of the pane's own Claude Code reported; stale posts and those of sub-agents are left out. */
  claudeHook: [post: ClaudeHookPost]
  /** The pane's Claude Code shows a question, and no hook has told of it yet. */
  askedUnheard: [paneId: string]
  /** Claude Code that the user has started in the pane's shell, in this folder, begins a conversation: it has none of our options. */
  beganAnew: [paneId: string, folder: string]
  /** OpenCode's turn failed on a usage limit. */
  opencodeLimit: [paneId: string, text: string]
}
