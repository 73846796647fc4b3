// Many apps keep their users' records in a file, which a plain `rm` or `cp` loses for good.

import { posix } from 'node:path'

/** With what belongs to it, such as `app.db-wal`, and as a pattern: `app.db*`. */
const DATABASE = /\.(?:db3?|sqlite3?|s3db|duckdb)(?:-(?:wal|shm|journal))?\*?$/
/** What an app stores there outlives its releases. */
const DATA_FOLDER = /(?:^|\/)data(?:\/|$)|^\$\{?data_dir\b/
/** Such a file only shows whether an app may write there. */
const TRIAL = /(?<![a-z])(?:test|te?mp)(?![a-z])[^/]*$/
/** Writing to a copy replaces no data, and one should be made before any change. */
const COPY = /backup|bak|copy|snapshot|dump|export|before|(?<![a-z])old|20\d\d/

const PROGRAM = /^(?:\S*\/)?(?:cd|rm|unlink|mv|truncate|cp|tee|curl|wget)$/
const OUTPUT_OPTION = /^(?:-[a-z]*o|--output(?:-document)?)$/

const isStored = (file: string) =>
  !file.startsWith('/tmp/') && (DATABASE.test(file) || (DATA_FOLDER.test(file) && !TRIAL.test(file)))

/** Whether writing to it may replace what is stored; a name without an ending is a folder, which only gets more. */
const isReplaced = (file: string) => isStored(file) && /\.[\w*-]+$/.test(file) && !COPY.test(file)

/** The commands that a shell makes of a text. What stands in quotes is part of one word, whatever it holds. */
const commandsIn = (text: string): string[] =>
  text
    .toLowerCase()
    .replace(
      /(?<!\S)#.*|\\([\s\S])|'([^']*)'|"((?:[^"\\]|\\[\s\S])*)"/g,
      (_, escaped = '', single = '', double = '') =>
        escaped === '\n' ? ' ' : (escaped + single + double).replace(/[\s;&|<>()'"]/g, '_'),
    )
    .replace(/\d?>&\d/g, ' ')
    .split(/[\n;&()]|(?<!>)\|/)

/** Whether a command deletes, moves or replaces a file in which an app keeps its data. */
export function losesStoredData(text: string): boolean {
  let folder = ''
  // From a folder of copies `../app.db` leads to the file in use.
  const placeOf = (file: string) => posix.normalize(/^[/$]/.test(file) ? file : folder + file)
  return commandsIn(text).some((command) => {
    const written: string[] = []
    const plain = command.replace(/\d?(>>?)\|?\s*(\S+)/g, (_, arrow: string, file: string) => {
      if (arrow === '>') written.push(file)
      return ' '
    })
    const all = plain.trim().split(/\s+/)
    const at = all.findIndex((word) => PROGRAM.test(word))
    const options = all.slice(at + 1)
    const files = options.filter((word) => !word.startsWith('-'))
    const last = files.at(-1) ?? ''
    switch (all[at]?.split('/').at(-1)) {
      case 'cd':
        folder = `${placeOf(last)}/`
        break
      case 'rm':
      case 'unlink':
      case 'mv':
      case 'truncate':
        if (files.map(placeOf).some(isStored)) return true
        break
      case 'cp':
        // Into a folder it goes under its own name.
        written.push(last, ...files.slice(0, -1).map((file) => `${last}/${posix.basename(file)}`))
        break
      case 'tee':
        written.push(...files)
        break
      case 'curl':
      case 'wget':
        written.push(...options.filter((_, i) => OUTPUT_OPTION.test(options[i - 1] ?? '')))
    }
    return written.map(placeOf).some(isReplaced)
  })
}

/** Whether a command copies a database that may be in use, without the file beside it that has its newest records. */
export const copiesHalf = (text: string): boolean =>
  // Another command may copy that file, or have the records written into the database before.
  !/-wal(?!\w)|wal_checkpoint/i.test(text) &&
  commandsIn(text).some((command) => {
    const [program = '', ...files] = command
      .trim()
      .split(/\s+/)
      .filter((word) => !word.startsWith('-'))
    const sources = files.slice(0, -1)
    const isWhole = sources.some((file) => file.endsWith('*'))
    return /^(?:\S*\/)?cp$/.test(program) && !isWhole && sources.some((file) => DATABASE.test(file) && !COPY.test(file))
  })
