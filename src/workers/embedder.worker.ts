/*
 * Answers embedding requests on the parent's port, set up by workerData.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { serveEmbedding } from '@corvelane/core/search/embedding/thread';

if (!parentPort) throw new Error('the embedder runs as a worker thread');
serveEmbedding(parentPort, workerData);
