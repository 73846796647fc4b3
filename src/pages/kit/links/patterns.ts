import { LOOPBACK, words } from '#shared/base'

/** What a bare name may end in to count as a web address; most file extensions must not be among them. */
const TLD = words(`
  com org net io dev ai app ru su co me xyz info site online tech cloud page link live news blog gov edu uk de fr es
  nl se jp cn kr br ca au tv fm pro store shop space team art club fun life world zone wiki help host press studio
  agency
`)

/** Any character of an address. */
const URL_CHAR = String.raw`[^\s"'\x60<>|]`
/** Any character of a file or folder name, as agents print them without quotes. */
const SEG = String.raw`[^\s"'\x60<>|\\/*?:;,()[\]{}=]`
const SEP = String.raw`[\\/]`
/** File systems allow no longer names. */
const NAME = `${SEG}{1,255}`
const LINE_TAIL = String.raw`(?::\d{1,7}){0,2}`
const PORT = String.raw`:\d{2,5}`
const RUN = `(?:${NAME}${SEP}?)`

const URLS = [
  `(?:https?|ftp)://${URL_CHAR}+`,
  String.raw`www\.${URL_CHAR}+`,
  `(?:${LOOPBACK.join('|').replaceAll('.', '\\.')})${PORT}(?:/${URL_CHAR}*)?`,
  String.raw`(?:[a-z\d][a-z\d-]{0,62}\.)+(?:${TLD.join('|')})(?![a-z\d-])(?:${PORT})?(?:/${URL_CHAR}*)?`,
]

const PATHS = [
  `/?[a-z]:${SEP}${RUN}*`,
  String.raw`\\\\${NAME}${SEP}${RUN}*`,
  `~${SEP}${RUN}+`,
  `${SEP}${NAME}(?:${SEP}${NAME})*${SEP}?`,
  String.raw`(?:\.{1,2}${SEP})?${NAME}(?:${SEP}${NAME})+${SEP}?`,
  String.raw`${NAME}\.[a-z][a-z\d]{0,8}`,
]

/** Inside a word, an e-mail address or a longer path nothing begins, nor with the quotation mark of a Russian sentence. */
const BEGINNING = String.raw`(?<![a-z\d_@~.\-/\\:])(?!«)`

/** An address (first group) or a path. Of the readings that begin at one place the first in order wins. */
export const MAIN_RE = new RegExp(`${BEGINNING}(?:(${URLS.join('|')})|(?:${PATHS.join('|')})${LINE_TAIL})`, 'gi')

/** A path in quotes (second group) may hold blanks. */
export const QUOTED_RE = /(["`])((?:[a-z]:[\\/]|\\\\|~[\\/]|\.{1,2}[\\/])(?:(?!\1)[^<>|\r\n]){1,400})\1/gi

/** What may follow a path that ended at a blank. */
export const ALT_WORD = new RegExp(` (?:${SEG}|${SEP})+`, 'y')
export const ALT_LINE_TAIL = /(?::\d{1,7}){1,2}/y

export const EMAIL_RE = /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/i
export const HAS_EXT = /\.[a-z][a-z\d]{0,8}$/i
