/*
 * Resizes the picture given as worker data and posts the outcome.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { resizeImageForModel } from './resize-image.ts'

parentPort?.postMessage(resizeImageForModel(workerData))
