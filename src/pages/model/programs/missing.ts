import { useEffect } from 'react'
import { useEnginesStore } from './store.ts'

/** What every menu says of a program that has to be installed first. */
export const NOT_INSTALLED = 'не установлен'
/** Where there is a whole line for it, and the choice leads to the installation. */
export const MISSING_LINE = `${NOT_INSTALLED} · поможем установить`

/** As far as is known: a program that nobody has looked for counts as there. */
export const isMissing = (program: string): boolean =>
  useEnginesStore.getState().engines.some(({ id, found }) => id === program && found === false)

/** The same for a view, which also has the programs looked for. */
export function useMissingPrograms(): typeof isMissing {
  const { detect } = useEnginesStore()
  useEffect(() => void detect(), [detect])
  return isMissing
}

/** A choice between programs, in which the missing ones say so. */
export function useMarkedPrograms<Option extends { value: string; label: string }>(
  options: readonly Option[],
): Option[] {
  const isMissingHere = useMissingPrograms()
  return options.map((option) =>
    isMissingHere(option.value) ? { ...option, label: `${option.label} · ${NOT_INSTALLED}` } : option,
  )
}
