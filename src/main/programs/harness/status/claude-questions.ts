import type { Clock } from '#main/base/timing'
import { type PendingQuestion, readPendingClaudeQuestion } from '../transcripts/claude-transcript.ts'

/** The question reaches the file a moment after the hook. */
const READS = 6
const READ_AGAIN_MS = 500
const REMEMBERED = 2000

/** Tells each question that Claude Code asks once. */
export class ClaudeQuestions {
  private readonly sent = new Set<string>()

  constructor(
    private readonly emit: (paneId: string, question: PendingQuestion) => void,
    private readonly clock: Clock,
  ) {}

  async report(paneId: string, transcriptPath: string | undefined, reads = READS): Promise<void> {
    if (!transcriptPath) return
    const question = await readPendingClaudeQuestion(transcriptPath)
    if (!question) {
      if (reads > 1) this.clock.after(READ_AGAIN_MS, () => void this.report(paneId, transcriptPath, reads - 1))
      return
    }
    if (this.sent.has(question.id)) return
    this.sent.add(question.id)
    if (this.sent.size > REMEMBERED) this.sent.clear()
    this.emit(paneId, question)
  }
}
