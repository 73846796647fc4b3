import { useCallback, useEffect, useRef, useState } from 'react'
import { askUser, useLoad } from '#pages/kit/ui'
import { setTyped, typedIn } from '#pages/model/chats'
import { agentPlace } from '#pages/model/teammates'
import { messageOf, parsedOrNothing } from '#shared/base'
import type { HomeFolder } from './folder.ts'

interface OpenFile {
  name: string
  /** As last read or saved; absent until it was read. */
  stored?: string
  text: string
}

const isChanged = (file: OpenFile | undefined): boolean => file?.stored !== undefined && file.text !== file.stored

const sameName = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase()

/** The files of one folder, and the one that is open for editing. */
export function useFolder<Entry>(folder: HomeFolder<Entry>, agentId: string, onChange: () => void) {
  const ask = useCallback(async () => (await folder.list(agentId)) ?? [], [folder, agentId])
  const { value: entries, error: listError, reload } = useLoad(ask)
  const [open, setOpen] = useState<OpenFile>()
  const [error, setError] = useState('')
  /** The newest wish to read a file: an answer to an older one must not end up in the editor. */
  const reading = useRef(0)
  const changed = isChanged(open)
  const placeOf = useCallback((name: string) => agentPlace(agentId, `file:${folder.heading(name)}`), [folder, agentId])

  // What is not saved is there again when the file is opened the next time, with what it was typed over.
  useEffect(() => {
    if (open?.stored !== undefined) setTyped(placeOf(open.name), isChanged(open) ? JSON.stringify(open) : '')
  }, [open, placeOf])

  /** Whether another file may take the place of the open one. */
  async function mayLeave(): Promise<boolean> {
    if (!open || !changed) return true
    const gone = await askUser({ text: folder.texts.discard, confirm: 'Отбросить', danger: true })
    if (gone) setTyped(placeOf(open.name), '')
    return gone
  }

  /** Shows why it failed. */
  async function attempt(action: () => Promise<void>): Promise<void> {
    setError('')
    try {
      await action()
    } catch (failure) {
      setError(messageOf(failure))
    }
  }

  /** Nothing when it can't be read. */
  const textOnDisk = (name: string) => Promise.resolve(folder.read(agentId, name)).catch(() => undefined)

  const read = (name: string) =>
    attempt(async () => {
      const wish = ++reading.current
      setOpen((file) => (file?.name === name && !isChanged(file) ? file : { name, text: '' }))
      const text = (await folder.read(agentId, name)) ?? ''
      // What was typed since into a file that is read again stays.
      const typed = parsedOrNothing(typedIn(placeOf(name))) as OpenFile | undefined
      if (wish === reading.current)
        setOpen((file) => (isChanged(file) ? file : (typed ?? { name, text, stored: text })))
    })

  async function changedOnDisk() {
    await reload()
    onChange()
  }

  return {
    entries,
    open,
    changed,
    error: error || listError,
    mayLeave,
    edit: (text: string) => setOpen((file) => file && { ...file, text }),

    async choose(name: string) {
      // What was typed into the open file stays.
      if (name === open?.name && changed) return
      if (await mayLeave()) await read(name)
    },

    save: () =>
      attempt(async () => {
        if (!open) return
        const { name, text, stored } = open
        // What can't be read is not what he has opened.
        const found = await textOnDisk(name)
        const isNewer = found !== stored && found !== text
        if (isNewer && !(await askUser({ text: folder.texts.overwrite, confirm: 'Записать', danger: true }))) return
        await folder.write(agentId, name, text)
        const saved = (await textOnDisk(name)) ?? text // a skill may have got its head
        const isWhole = saved.endsWith(text)
        setOpen((file) =>
          file?.name === name ? { name, text: isWhole && file.text === text ? saved : file.text, stored: saved } : file,
        )
        await changedOnDisk()
        if (!isWhole) throw new Error('Текст слишком длинный: записано только его начало. Разделите его на части.')
      }),

    async remove() {
      if (!open) return
      const { name } = open
      const question = { text: folder.texts.removeQuestion(name), confirm: 'Удалить', danger: true }
      if (!(await askUser(question))) return
      await attempt(async () => {
        await folder.remove(agentId, name)
        reading.current++
        setTyped(placeOf(name), '')
        setOpen((file) => (file?.name === name ? undefined : file))
        await changedOnDisk()
      })
    },

    /** Opens the file of that name, and makes it first when there is none. */
    async create(name: string) {
      let present = ''
      await attempt(async () => {
        // As it is now: the agent may have written one of that name since the list was made.
        const known = (await ask()).map(folder.nameOf).find((other) => sameName(other, name))
        if (known === undefined) await folder.write(agentId, name, folder.newText(name))
        present = known ?? name
        await changedOnDisk()
      })
      if (present) await read(present)
    },
  }
}
