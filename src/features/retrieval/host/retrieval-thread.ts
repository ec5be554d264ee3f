/** What runs in the thread. */
import { answerWith } from '../../processes/host/thread.ts';
import { jobs } from './jobs.ts';

answerWith(jobs);
