/** What runs in the threads. */
import { answerWith } from '../../processes/host/thread.ts';
import { jobs } from './jobs.ts';

answerWith(jobs);
