export { MSTPThread } from './MSTPThread';
export { MAX_INFO_FRAMES } from './Parameters';
