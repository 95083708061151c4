export { isReminder, timeOfMessage } from '../../common/message-time.ts';
