import { useCallback, useEffect, useState } from 'react'
import type { SoundItem } from '#bridge'
import { Button, Dialog, IconButton, tip } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { CUSTOM_SOUND, SOUND_OFF } from '#shared/settings'
import { messageOf } from '#shared/unknown'
import { neighbours } from '../neighbours.ts'
import './actions.css'

/** The choice of a file that the user imported. */
const customSound = (id: string): string => CUSTOM_SOUND + id

/** The imported sounds, as long as a picker is open. */
function useImported() {
  const [sounds, setSounds] = useState<readonly SoundItem[]>([])
  const refresh = useCallback(async () => {
    // Without an answer the list stays as it was; built-in sounds don't need it.
    const list = await yelto.soundsList?.().catch(() => undefined)
    if (list) setSounds(list)
  }, [])
  useEffect(() => {
    void refresh()
    return yelto.onSoundsChanged?.(() => void refresh())
  }, [refresh])
  return { sounds, refresh }
}

export interface SoundPickerProps {
  /** Names what the sound is for. */
  target: string
  /** Absent inherits. */
  value: string | undefined
  onChange(choice: string | undefined): void
  onClose(): void
  /** What inheriting gives at present. */
  inheritHint?: string
  /** The default for all panes has nothing to inherit. */
  noInherit?: boolean
}

export function SoundPicker({ target, value, onChange, onClose, inheritHint, noInherit }: SoundPickerProps) {
  const volume = useSettingsStore(({ settings }) => settings.soundVolume ?? 0.6)
  const { sounds, refresh } = useImported()
  const [error, setError] = useState('')
  const player = neighbours.sounds
  const play = (choice: string | undefined): void => player?.playSound(choice, volume)

  function choose(choice: string | undefined): void {
    onChange(choice)
    if (choice !== SOUND_OFF) play(choice)
  }

  async function run(action: () => Promise<void>): Promise<void> {
    setError('')
    try {
      await action()
    } catch (failure) {
      setError(messageOf(failure))
    }
  }

  const remove = (id: string) =>
    run(async () => {
      await yelto.soundsDelete?.(id)
      player?.forgetCustomSound(id)
      if (value === customSound(id)) onChange(undefined)
      await refresh()
    })

  const importOwn = () =>
    run(async () => {
      const answer = await yelto.soundsImport?.()
      if (answer?.ok) {
        await refresh()
        choose(customSound(answer.sound.id))
      } else if (answer) setError(answer.error)
    })

  const row = (label: string, choice: string | undefined, ownId?: string) => {
    const selected = (value || undefined) === choice
    return (
      <div key={choice ?? ''} className="sound-row">
        <button type="button" aria-pressed={selected} onClick={() => choose(choice)}>
          <span aria-hidden="true">{selected ? '●' : '○'}</span> {label}
        </button>
        {choice && choice !== SOUND_OFF && (
          <button type="button" aria-label={`Прослушать: ${label}`} onClick={() => play(choice)} {...tip('Прослушать')}>
            ▶
          </button>
        )}
        {ownId && (
          <IconButton icon="close" size={12} label="Удалить звук из библиотеки" onClick={() => remove(ownId)} />
        )}
      </div>
    )
  }

  return (
    <Dialog title="Звук завершения" onClose={onClose} width={400} className="sound-picker">
      <p className="action-note">{target}</p>
      {!noInherit && row(inheritHint ? `Наследовать — ${inheritHint}` : 'Наследовать', undefined)}
      {row('Без звука', SOUND_OFF)}
      <h3>Библиотека</h3>
      {player?.builtin.map(({ id, name }) => row(name, id))}
      <h3>Свои звуки</h3>
      {sounds.length === 0 && <p className="action-note">Пока ничего не загружено</p>}
      {sounds.map(({ id, name }) => row(name, customSound(id), id))}
      <Button icon="plus" className="sound-import" onClick={importOwn}>
        Загрузить свой файл (mp3, wav, ogg…)
      </Button>
      {error && (
        <p className="action-error" role="alert">
          {error}
        </p>
      )}
    </Dialog>
  )
}
