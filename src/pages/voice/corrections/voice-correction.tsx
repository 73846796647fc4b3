import { useState } from 'react'
import { Button } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { Correction } from './changed-words.ts'
import { rememberCorrection } from './remember.ts'
import './voice-correction.css'

interface Props extends Correction {
  /** Of the project that was spoken of. */
  workspaceId: string | undefined
  /** Saved or skipped. */
  onDone(): void
}

/** Offers to remember how a misheard name is written. */
export function VoiceCorrection({ from, to, workspaceId, onDone }: Props) {
  const [error, setError] = useState('')

  const save = (scope: string | undefined) => () => {
    try {
      rememberCorrection({ from, to }, scope)
      onDone()
    } catch (reason) {
      setError(messageOf(reason))
    }
  }

  return (
    <div className="voice-correction" role="status">
      <span>
        Запомнить: <s>{from}</s> → <strong>{to}</strong>?
      </span>
      <Button size="small" onClick={save(undefined)}>
        Для всех проектов
      </Button>
      {workspaceId && (
        <Button size="small" onClick={save(workspaceId)}>
          Для этого проекта
        </Button>
      )}
      <Button size="small" kind="quiet" onClick={onDone}>
        Пропустить
      </Button>
      {error && <p role="alert">{error}</p>}
    </div>
  )
}
