/** What sound files need that a browser and Node have alike. */
import type { Tools } from '../sound/taken_sound';

export const tools: Tools = {
  digest: (bytes) => crypto.subtle.digest('SHA-256', bytes),
  joined: (parts) => new Blob(parts as BlobPart[]),
};
