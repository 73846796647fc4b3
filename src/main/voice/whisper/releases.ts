import type { WhisperModel } from '#shared/voice'

export interface Download {
  url: string
  sha256: string
  bytes: number
}

export interface WhisperRelease {
  /** A zip archive. */
  program: Download
  executable: string
  models: Record<WhisperModel, Download>
}

const PROGRAMS = 'https://github.com/ggml-org/whisper.cpp/releases/download/v1.9.2'
const MODELS = 'https://huggingface.co/ggerganov/whisper.cpp/resolve/5359861c739e955e79d9a303bcbc70fb988958b1'

export const MODEL_DOWNLOADS: Record<WhisperModel, Download> = {
  tiny: {
    url: `${MODELS}/ggml-tiny.bin`,
    sha256: 'be07e048e1e599ad46341c8d2a135645097a538221678b7acdd1b1919c6e1b21',
    bytes: 77_691_713,
  },
  base: {
    url: `${MODELS}/ggml-base.bin`,
    sha256: '60ed5bc3dd14eea856493d334349b405782ddcaf0028d4b5df4088345fba2efe',
    bytes: 147_951_465,
  },
  small: {
    url: `${MODELS}/ggml-small.bin`,
    sha256: '1be3a9b2063867b937e64e2ec7483364a79917e157fa98c5d94b5c1fffea987b',
    bytes: 487_601_967,
  },
}

const WINDOWS: WhisperRelease = {
  program: {
    url: `${PROGRAMS}/whisper-bin-x64.zip`,
    sha256: '49dcc16de826f20bd53d44f947a1ae49dfa81f86cad67a64d80820cb192d674a',
    bytes: 8_194_445,
  },
  executable: 'whisper-cli.exe',
  models: MODEL_DOWNLOADS,
}

/** What can be installed on this computer. */
export const whisperRelease: WhisperRelease | undefined =
  process.platform === 'win32' && process.arch === 'x64' ? WINDOWS : undefined
